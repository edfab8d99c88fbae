import { readdirSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { parseAst } from 'rolldown/parseAst'
import { expect, test } from 'vitest'
import { type Row, rows } from '../../tools/build/words'
import { mapTexts } from '../kernel/texts'

const LANGUAGES = ['en', 'es', 'ru', 'zh'] as const
const all = rows()

const marks = (text: string) => [...text.matchAll(/\{\w+\}|<[^>]+>/g)].map(found => found[0]).sort()
const breaks = (text: string) => text.split('\n').length
const edges = (text: string) => [/^\s/.test(text), /\s$/.test(text)]

/** Chinese closes a sentence or a colon without a space; these Russian pieces follow a bold one. */
const mayDiffer = (language: string, key: string, value: string) =>
  (language === 'zh' && /[：。，；！？、…）”]$/.test(value)) ||
  (language === 'ru' && !/^\s/.test(key) && /^\s/.test(value))

test('each text stands once and has its four translations in the form of the Portuguese', () => {
  const wrong: string[] = []
  const seen = new Set<string>()
  for (const row of all) {
    if (seen.has(row.pt)) wrong.push(`twice: ${row.pt}`)
    seen.add(row.pt)
    for (const language of LANGUAGES) {
      const value = row[language]
      if (!value?.trim()) wrong.push(`${language} is empty: ${row.pt}`)
      else if (`${marks(value)}` !== `${marks(row.pt)}`)
        wrong.push(`${language} has other placeholders or tags: ${row.pt}`)
      else if (breaks(value) !== breaks(row.pt)) wrong.push(`${language} has other line breaks: ${row.pt}`)
      else if (`${edges(value)}` !== `${edges(row.pt)}` && !mayDiffer(language, row.pt, value))
        wrong.push(`${language} has other edge spaces: ${row.pt}`)
    }
  }
  expect(wrong).toEqual([])
})

/** Portuguese that is no text for people: what models are told, and names. */
const NOT_SHOWN = /^(Velmora|Vel|mora|Wendric|Word|Excel|Markdown|OK|[\W\d]*|[A-Z]{1,4}|\w+@\w+\.\w+|https?:\S+)$/

test('each text of the page has a row', () => {
  const known = new Set(all.map((row: Row) => row.pt))
  const page = resolve(import.meta.dirname, '..')
  const missing = new Set<string>()
  for (const file of readdirSync(page, { recursive: true, encoding: 'utf8' })) {
    if (!file.endsWith('.ts') || /\.(test|d)\.ts$/.test(file)) continue
    const need = (text: string) => {
      if (!known.has(text) && !NOT_SHOWN.test(text)) missing.add(`${file}: ${text}`)
      return undefined
    }
    // biome-ignore lint/suspicious/noExplicitAny: a syntax tree of any shape
    const walk = (node: any) => {
      if (!node || typeof node !== 'object') return
      if (node.type === 'TaggedTemplateExpression' && node.tag.name === 'html') {
        mapTexts(
          node.quasi.quasis.map((quasi: { value: { cooked: string } }) => quasi.value.cooked),
          need,
        )
      }
      const text = (value: { type: string; value: unknown }) =>
        value?.type === 'Literal' && typeof value.value === 'string'
      if (node.type === 'CallExpression' && node.callee.name === 't' && text(node.arguments[0]))
        need(node.arguments[0].value)
      if (node.type === 'CallExpression' && node.callee.name === 'addLog' && text(node.arguments[2]))
        need(node.arguments[2].value)
      if (node.type === 'Property' && node.key.name === 'label' && text(node.value)) need(node.value.value)
      for (const part of Object.values(node))
        if (Array.isArray(part)) part.forEach(walk)
        else walk(part)
    }
    walk(parseAst(readFileSync(join(page, file), 'utf8'), { lang: 'ts' }))
  }
  expect([...missing]).toEqual([])
})
