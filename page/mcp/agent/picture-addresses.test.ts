import { expect, test } from 'vitest'
import { mcpImagensDe } from './picture-addresses'

const at = (name: string) => `https://arte.exemplo/${name}`

test.each<[unknown, string[]]>([
  [{ url: at('grande.png'), thumbnailUrl: at('pequena.png'), outra: at('c.PNG') }, [at('pequena.png')]],
  [
    [at('a.webp?w=1'), at('a.webp?w=1'), at('b.svg'), { de: [at('c.gif#x')] }],
    [at('a.webp?w=1'), at('c.gif#x')],
  ],
  [Array.from({ length: 10 }, (_, n) => at(`${n}.jpg`)), Array.from({ length: 8 }, (_, n) => at(`${n}.jpg`))],
  [`Aqui: ${at('a.png')}, e <${at('b.jpeg')}>.`, [at('a.png'), at('b.jpeg')]],
  [
    `![arte](${at('a.png?de=b&chave=c')}), ${at('ver?arquivo=b.png&largura=200')}.`,
    [at('a.png?de=b&chave=c'), at('ver?arquivo=b.png&largura=200')],
  ],
  [`Achei: {"url":"https:\\/\\/arte.exemplo\\/a.png?de=b\\u0026chave=c", …`, [at('a.png?de=b&chave=c')]],
  ['javascript:alert(1).png', []],
  ['https://[.png', []],
])('which pictures show for the result %j', (result, found) => {
  expect(mcpImagensDe(typeof result === 'string' ? result : JSON.stringify(result))).toEqual(found)
})

test.each(['http://'.repeat(9000), `${'http://a.png?'.repeat(4000)} x`, '['.repeat(60_000)])(
  'a malicious result doesn’t block the page',
  result => expect(mcpImagensDe(result)).toEqual([]),
)
