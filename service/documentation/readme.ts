import readme from '../../README.md?raw'

/** What stands below one of its headings. */
const section = (heading: string) => readme.split(/^## /m).find(text => text.startsWith(`${heading}\n`)) ?? ''

/** The settings of the service, as the README's table tells them. */
export const settings = section('Settings')
  .split('\n')
  .filter(line => line.startsWith('| `'))
  .map(line => line.slice(2, -2).split(' | ') as [names: string, what: string, without: string])

/** How model APIs are set up for everybody. */
export const example = section('Models').match(/^```sh\n([\s\S]*?)\n```/m)?.[1] ?? ''
