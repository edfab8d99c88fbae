import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { knowledgeFor } from '../../service/knowledge/context'
import { addDocument, baseIdOf } from '../../service/knowledge/documents'
import { findPassages } from '../../service/knowledge/find-passages'
import { cleanText, cutPassages } from '../../service/knowledge/passages'
import { IDS_PER_BASE, openTables } from '../../service/knowledge/tables'
import { openStore, type Store } from '../../service/store'
import analysis from './analysis.json'
import idle from './idle.json'
import { office } from './office'
import questions from './questions.json'

interface NamedText {
  name: string
  text: string
}

const read = (folder: string, name: string): NamedText => ({
  name,
  text: cleanText(readFileSync(join(folder, name), 'utf8')),
})

const documentFolder = join(import.meta.dirname, 'documents')
const ownTexts = readdirSync(documentFolder).map(name => read(documentFolder, name))

/** The readme files of all packages: real texts among which the right passages have to be found. */
const packageFolder = join(import.meta.dirname, '../../node_modules')
const readmeTexts = readdirSync(packageFolder, { recursive: true, encoding: 'utf8' })
  .filter(name => /readme\.md$/i.test(name))
  .sort()
  .map(name => read(packageFolder, name))

/** Search words that a model wrote for each chapter, without knowing the questions. */
const analysisWords = (name: string, text: string) =>
  Object.entries((analysis as Record<string, Record<string, string>>)[name] ?? {})
    .filter(([chapter]) => text.includes(chapter))
    .map(([, words]) => words)
    .join(', ')

const add = (store: Store, owner: `project:${string}`, { name, text }: NamedText, analysed = false) =>
  addDocument(store, owner, {
    key: name,
    name,
    size: text.length,
    addedBy: 'bench',
    date: 1,
    md: '',
    resumo: '',
    graph: { nodes: [], edges: [] },
    passages: cutPassages(text).map(passage => ({
      ...passage,
      words: analysed ? analysisWords(name, passage.text) : '',
      revised: false,
    })),
  })

/** Plain full-text search for comparison, with each word of the question unchanged. */
const searchPlainly = async (store: Store, base: number, question: string) => {
  const { rows } = await store.execute({
    sql: `select p.text from (select rowid from passage_words where passage_words match ? and rowid between ? and ?
      order by rank limit 20) f join passages p on p.id = f.rowid`,
    args: [
      (question.match(/[\p{L}\p{N}]+/gu) ?? []).map(word => `"${word}"`).join(' OR '),
      base * IDS_PER_BASE,
      (base + 1) * IDS_PER_BASE - 1,
    ],
  })
  return rows as unknown as { text: string }[]
}

const measureQuality = async (store: Store) => {
  for (const document of [...ownTexts, ...readmeTexts]) await add(store, 'project:plain', document)
  for (const document of [...ownTexts, ...readmeTexts]) await add(store, 'project:analysed', document, true)
  const [plain, analysed] = [(await baseIdOf(store, 'project:plain'))!, (await baseIdOf(store, 'project:analysed'))!]
  const ways: [string, (asked: string[]) => Promise<{ text: string }[]>][] = [
    ['full-text search as it comes', asked => searchPlainly(store, plain, asked.at(-1)!)],
    ['the documents alone', asked => findPassages(store, [plain], asked)],
    ['with the words of an analysis', asked => findPassages(store, [analysed], asked)],
  ]
  // Every second question is held back: nothing was tuned with it.
  const heldBack = questions.length >> 1
  console.log(`| ${questions.length} questions, right passage | first | first 5 | of ${heldBack} held back |`)
  console.log('| --- | ---: | ---: | ---: |')
  for (const [name, find] of ways) {
    const places: number[] = []
    for (const { asked, says } of questions)
      places.push((await find(asked)).findIndex(({ text }) => text.includes(says)))
    const within = (first: number, some = places) => some.filter(place => place >= 0 && place < first).length
    const others = places.filter((_, at) => at % 2)
    console.log(`| ${name} | ${within(1)} | ${within(5)} | ${within(5, others)} |`)
  }
  const [first] = questions[0].asked
  console.log(`\n| ${idle.length} messages about something else | bring nothing | passages each | behind a question |`)
  console.log('| --- | ---: | ---: | ---: |')
  for (const [name, find] of ways) {
    const counts = await Promise.all(idle.map(async message => (await find([message])).length))
    const behind = await Promise.all(idle.map(async message => (await find([first, message])).length))
    const mean = (all: number[]) => (all.reduce((sum, count) => sum + count, 0) / idle.length).toFixed(1)
    console.log(`| ${name} | ${counts.filter(count => !count).length} | ${mean(counts)} | ${mean(behind)} |`)
  }
}

/** Measures searches among documents that share most of their words, when people ask for one by its name. */
const measureAlike = async (store: Store) => {
  for (const document of office) await add(store, 'project:office', document)
  const base = (await baseIdOf(store, 'project:office'))!
  const ways: [string, (question: string) => Promise<{ text: string }[]>][] = [
    ['full-text search as it comes', question => searchPlainly(store, base, question)],
    ['the documents alone', question => findPassages(store, [base], [question])],
  ]
  const sample = office.filter((_, at) => at % 30 < 5)
  const asked = (which: 'tuned' | 'heldBack') => sample.flatMap(one => one[which].map(question => ({ one, question })))
  const all = { tuned: asked('tuned'), heldBack: asked('heldBack') }
  console.log(
    `\n| ${office.length} documents that look alike | of ${all.tuned.length} questions | of ${all.heldBack.length} held back |`,
  )
  console.log('| --- | ---: | ---: |')
  for (const [name, find] of ways) {
    const found = { tuned: 0, heldBack: 0 }
    for (const which of ['tuned', 'heldBack'] as const) {
      for (const { one, question } of all[which]) {
        const first = (await find(question)).slice(0, 5)
        if (first.some(({ text }) => one.text.includes(text))) found[which]++
      }
    }
    console.log(`| ${name}, in the first 5 | ${found.tuned} | ${found.heldBack} |`)
  }
}

const measureSpeed = async (store: Store) => {
  const paragraphs = [...ownTexts, ...readmeTexts].flatMap(({ text }) =>
    text.split('\n\n').filter(one => one.length > 80),
  )
  let seed = 1
  const random = (below: number) => (seed = (seed * 48271) % 2147483647) % below
  const fill = async (owner: `project:${string}`, documents: number, pages: number) => {
    for (let at = 0; at < documents; at++) {
      let text = ''
      while (text.length < pages * 2500) text += `${paragraphs[random(paragraphs.length)]}\n\n`
      await add(store, owner, { name: `Documento ${at}`, text })
    }
  }
  const began = performance.now()
  await fill('project:large', 500, 20)
  const base = (await baseIdOf(store, 'project:large'))!
  console.log(`\n500 documents of 20 pages, indexed in ${((performance.now() - began) / 1000).toFixed(0)} s`)
  console.log('| a question takes | median | worst |\n| --- | ---: | ---: |')
  const measure = async (where: string) => {
    const ways: [string, (asked: string[]) => Promise<unknown>][] = [
      ['full-text search as it comes', asked => searchPlainly(store, base, asked.at(-1)!)],
      ['all that is added to a reply', asked => knowledgeFor(store, ['project:large'], asked)],
    ]
    for (const [name, find] of ways) {
      const times: number[] = []
      for (const { asked } of questions) {
        const start = performance.now()
        await find(asked)
        times.push(performance.now() - start)
      }
      times.sort((a, b) => a - b)
      console.log(`| ${name}${where} | ${times[times.length >> 1].toFixed(1)} ms | ${times.at(-1)!.toFixed(1)} ms |`)
    }
  }
  await measure('')
  await fill('project:others', 5000, 5)
  await measure(', beside 5,000 documents of others')
}

/** Measures how often a search finds the passage that answers a question, and how long it takes in a large base. */
export default async () => {
  const folder = mkdtempSync(join(tmpdir(), 'velmora-bench-'))
  const store = await openStore(folder)
  await openTables(store)
  await measureQuality(store)
  await measureAlike(store)
  await measureSpeed(store)
  store.close()
  rmSync(folder, { recursive: true, force: true })
}
