import { execSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { inBrowser } from './browser'
import type { Bench } from './render-page'

const SECTION = `## O que medir

Com pouco dinheiro, vale concentrar em **dois canais que se alimentam**, em vez de estar em todos. Cada um deles pede
tempo, \`método\` e uma [página](https://exemplo.com/canais) que explique *em uma frase* o que o aplicativo faz.

- **Comunidades**: as pessoas já falam do problema que você resolve.
- **Criadores pequenos**: dez parcerias de mil seguidores rendem mais que uma de cem mil.
  - comece pelos que já leem

| Canal | Custo | Retorno |
|:--|--:|:-:|
| Comunidades | R$ 0 | alto |
| Criadores | R$ 1.500 | médio |

\`\`\`ts
export const seen = (screen: string) => {
  // Um evento por tela basta
  track('screen', { screen, at: Date.now() })
}
\`\`\`

> Comece pequeno, mas comece em março.

`
const repeated = (part: (at: number) => string, length: number) => {
  let text = ''
  for (let at = 1; text.length < length; at++) text += part(at)
  return text.slice(0, length)
}

const TEXTS: Record<string, string> = {
  mixed: repeated(() => SECTION, 60_000),
  'one block of code': `\`\`\`ts\n${repeated(at => `const value${at} = compute("${at}", { deep: true }) // passo\n`, 60_000)}`,
  'one table': `| a | b |\n|--|--|\n${repeated(at => `| linha ${at} | um **texto** de tamanho comum |\n`, 60_000)}`,
  'one list': repeated(at => `${at}. um **item** de tamanho comum, com \`código\`\n`, 60_000),
  'one paragraph': repeated(at => `linha ${at}, de tamanho comum, sem nada que a separe da próxima\n`, 60_000),
}

const ms = (time: number) => `${time.toFixed(1)} ms`

/** Measures how quickly a model's text is shown, against other renderers in the same browser. */
export default async () => {
  const others = join(import.meta.dirname, 'others')
  if (!existsSync(join(others, 'node_modules'))) {
    execSync('npm ci --no-audit --no-fund --loglevel=error', { cwd: others, stdio: 'inherit' })
  }
  await inBrowser('render-page.ts', async page => {
    console.log('\nA reply of 60,000 characters that arrives in 200 steps\n')
    console.log('| text | renderer | all work | longest step |\n|---|---|--:|--:|')
    for (const [name, text] of Object.entries(TEXTS)) {
      const renderers = ['velmora', 'velmora, reasoning']
      if (name === 'mixed') renderers.unshift('react-markdown', 'streamdown', 'marked')
      for (const renderer of renderers) {
        const { all, longest } = await page.evaluate(
          ([renderer, text]) => (window as unknown as Bench).stream(renderer, text, 200),
          [renderer, text],
        )
        console.log(`| ${name} | ${renderer} | ${ms(all)} | ${ms(longest)} |`)
      }
    }

    console.log('\nA conversation of 2,000 messages\n\n| | |\n|---|--:|')
    const times = await page.evaluate(reply => (window as unknown as Bench).conversation(reply, 2000), SECTION)
    for (const [what, time] of Object.entries(times)) console.log(`| ${what} | ${ms(time)} |`)
  })
  await inBrowser('render-page.ts', async page => {
    const held = async (threads: number) => {
      await page.evaluate(([reply, threads]) => (window as unknown as Bench).open(reply, threads, 100), [
        SECTION,
        threads,
      ] as const)
      const devtools = await page.context().newCDPSession(page)
      await devtools.send('HeapProfiler.collectGarbage')
      const { nodes } = await devtools.send('Memory.getDOMCounters')
      const { usedSize } = await devtools.send('Runtime.getHeapUsage')
      return `${nodes} | ${(usedSize / 1e6).toFixed(1)} MB`
    }
    console.log(
      '\nWhat the page holds after it has shown conversations of 100 messages\n\n| | nodes | script |\n|---|--:|--:|',
    )
    for (const threads of [1, 40]) console.log(`| ${threads} | ${await held(threads)} |`)
  })
}
