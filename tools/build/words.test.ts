import { parseAst } from 'rolldown/parseAst'
import { expect, test } from 'vitest'
import { mapTexts } from '../../page/kernel/template-texts'
import { read, sources, translationRows } from './words'

const LANGUAGES = ['en', 'es', 'ru', 'zh'] as const
const all = translationRows()

const marks = (text: string) => [...text.matchAll(/\{\w+\}|<[^>]+>/g)].map(found => found[0]).sort()
const breaks = (text: string) => text.split('\n').length
const edges = (text: string) => [/^\s/.test(text), /\s$/.test(text)]

/** Chinese has no space after a full stop or colon, and some Russian texts need one after bold words. */
const mayDiffer = (language: string, key: string, value: string) =>
  (language === 'zh' && /[：。，；！？、…）”]$/.test(value)) ||
  (language === 'ru' && !/^\s/.test(key) && /^\s/.test(value))

test('each text has one translation per language, with the same placeholders, tags and line breaks', () => {
  const wrong: string[] = []
  const seen = new Map<string, string>()
  for (const row of all) {
    const whole = JSON.stringify(row)
    if ((seen.get(row.pt) ?? whole) !== whole) wrong.push(`translated in two ways: ${row.pt}`)
    seen.set(row.pt, whole)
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

/** Texts that are the same in all languages: names, codes and symbols. */
const SAME =
  /^(Velmora|Vel|mora|Wendric|Word|Excel|Markdown|Demo|Ollama|[\W\d]*|[A-Z]{1,4}|[A-Z]+(_[A-Z]+)+|secret_.*|\w+@\w+\.\w+|https?:\S+)$/

/** Tells a sentence for people from the paths and patterns in a schema. */
const SENTENCE = /^\S+ .*\.$/
/** Files whose texts are for models. */
const TO_MODELS = ['common/reply-language.ts', 'common/calls.ts']

/** Tells words for people from the names of fields. */
const WORDS = /^\p{Lu}|\S\s\S/u

// biome-ignore lint/suspicious/noExplicitAny: a syntax tree of any shape
type Node = any

const eachNode = (node: Node, visit: (node: Node) => void) => {
  if (!node || typeof node !== 'object') return
  if (node.type) visit(node)
  for (const part of Object.values(node)) eachNode(part, visit)
}

/** Finds texts that reach `t` through a name: a variable, a table, a field or a parameter. A name counts in its whole file. */
const textsByName = (file: Node) => {
  const names = new Set<string>()
  const note = (node: Node) => {
    if (node?.type === 'Identifier') names.add(node.name)
    else if (node?.type === 'MemberExpression') note(node.computed ? node.object : node.property)
    else if (node?.type === 'ConditionalExpression') [node.consequent, node.alternate].forEach(note)
    else if (node?.type === 'LogicalExpression') [node.left, node.right].forEach(note)
  }
  eachNode(file, node => node.type === 'CallExpression' && node.callee.name === 't' && note(node.arguments[0]))

  const texts = new Set<string>()
  const show = (given: Node) =>
    eachNode(given, ({ type, value }) => {
      if (type === 'Literal' && typeof value === 'string' && WORDS.test(value)) texts.add(value)
    })
  /** The indexes of the arguments that reach `t`, by function. */
  const given = new Map<string, number[]>()
  eachNode(file, ({ type, id, init, key, value }) => {
    if (type === 'Property' && names.has(key.name)) show(value)
    if (type !== 'VariableDeclarator' || !init) return
    if (!/Function/.test(init.type)) return names.has(id.name) && show(init)
    given.set(
      id.name,
      init.params.flatMap((one: Node, at: number) => (names.has((one.left ?? one).name) ? at : [])),
    )
  })
  eachNode(file, ({ type, callee, arguments: values }) => {
    if (type === 'CallExpression') for (const at of given.get(callee.name) ?? []) show(values[at])
  })
  return texts
}

/** `shown` are texts that are certainly displayed, `mentioned` all strings: a table's entries are translated when displayed. */
const textsOf = (file: string) => {
  const ast = parseAst(read(file), { lang: 'ts' })
  const shown = textsByName(ast)
  const mentioned = new Set<string>()
  const show = (node: Node) => {
    if (node?.type === 'ConditionalExpression') [node.consequent, node.alternate].forEach(show)
    else if (node?.type === 'LogicalExpression') [node.left, node.right].forEach(show)
    else if (node?.type === 'Literal' && typeof node.value === 'string') shown.add(node.value)
  }
  eachNode(ast, node => {
    if (node.type === 'TaggedTemplateExpression' && node.tag.name === 'html') {
      const fixed = node.quasi.quasis.map((quasi: { value: { cooked: string } }) => quasi.value.cooked)
      mapTexts(fixed, text => void shown.add(text))
    }
    if (node.type === 'CallExpression' && /^(t|failure)$/.test(node.callee.name)) show(node.arguments[0])
    if (node.type === 'CallExpression' && node.callee.name === 'addLog') show(node.arguments[2])
    if (node.type === 'NewExpression' && node.callee.name === 'Refusal') show(node.arguments[1])
    if (node.type === 'Property' && ['label', 'aviso'].includes(node.key.name)) show(node.value)
    if (node.type === 'TemplateElement') mentioned.add(node.value.cooked)
    if (node.type === 'Literal' && typeof node.value === 'string') {
      mentioned.add(node.value)
      if (file.startsWith('common/') && !TO_MODELS.includes(file) && SENTENCE.test(node.value)) shown.add(node.value)
    }
  })
  return { shown, mentioned }
}

test('each text is in a words.json, and each entry there is used', () => {
  const unused = new Set(all.map(row => row.pt))
  const translated = new Set(unused)
  const missing: string[] = []
  for (const file of sources()) {
    if (!file.endsWith('.ts') || /\.(test|d)\.ts$/.test(file)) continue
    const { shown, mentioned } = textsOf(file)
    for (const text of shown) if (!translated.has(text) && !SAME.test(text)) missing.push(`${file}: ${text}`)
    for (const text of [...shown, ...mentioned]) unused.delete(text)
  }
  expect({ missing, unused: [...unused] }).toEqual({ missing: [], unused: [] })
})
