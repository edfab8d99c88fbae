import readme from '../../README.md?raw'

/** The text below a heading of the README. */
const section = (heading: string) => readme.split(/^## /m).find(text => text.startsWith(`${heading}\n`)) ?? ''

/** The settings of the service, from the README's table. */
export const settings = section('Settings')
  .split('\n')
  .filter(line => line.startsWith('| `'))
  .map(line => line.slice(2, -2).split(' | ') as [names: string, what: string, without: string])

/** The README's example of setting up model APIs for everybody. */
export const modelApiExample = section('Models').match(/^```sh\n([\s\S]*?)\n```/m)?.[1] ?? ''
