import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { addDocument, baseOf } from '../../service/knowledge/documents'
import { findPassages } from '../../service/knowledge/finding'
import { cleanText, cutPassages } from '../../service/knowledge/passages'
import { openTables } from '../../service/knowledge/tables'
import { openStore } from '../../service/store'
import analysis from './analysis.json'
import questions from './questions.json'

const own = join(import.meta.dirname, 'documents')
const read = (folder: string, name: string) => ({ name, text: cleanText(readFileSync(join(folder, name), 'utf8')) })

/** What the packages say of themselves: real texts that everybody has, for the right ones to hide among. */
export const crowd = () => {
  const packages = join(import.meta.dirname, '../../node_modules')
  return readdirSync(packages, { recursive: true, encoding: 'utf8' })
    .filter(name => /readme\.md$/i.test(name))
    .sort()
    .map(name => read(packages, name))
}

/** Words that a model wrote for each chapter, without a look at the questions. */
const wordsFor = (name: string, text: string) =>
  Object.entries((analysis as Record<string, Record<string, string>>)[name] ?? {})
    .filter(([chapter]) => text.includes(chapter))
    .map(([, words]) => words)
    .join(', ')

/** How often the passage that answers a question is found. */
export default async () => {
  const folder = mkdtempSync(join(tmpdir(), 'velmora-bench-'))
  const store = await openStore(folder)
  await openTables(store)
  const add = (owner: `project:${string}`, { name, text }: { name: string; text: string }, analysed: boolean) =>
    addDocument(store, owner, {
      key: name,
      name,
      size: text.length,
      addedBy: 'bench',
      date: 1,
      md: '',
      resumo: '',
      graph: { nodes: [], edges: [] },
      passages: cutPassages(text).map(one => ({
        ...one,
        words: analysed ? wordsFor(name, one.text) : '',
        revised: false,
      })),
    })

  console.log(`| ${questions.length} questions | first | first 5 |\n| --- | ---: | ---: |`)
  const others = crowd()
  for (const analysed of [false, true]) {
    const owner = `project:${analysed ? 'analysed' : 'plain'}` as const
    for (const name of readdirSync(own)) await add(owner, read(own, name), analysed)
    for (const one of others) await add(owner, one, false)
    const base = (await baseOf(store, owner))!
    const places: number[] = []
    for (const { asked, says } of questions) {
      const found = await findPassages(store, [base], asked)
      const at = found.findIndex(({ text }) => text.includes(says))
      places.push(at)
    }
    const within = (first: number) => places.filter(place => place >= 0 && place < first).length
    console.log(
      `| ${analysed ? 'with the words of the analysis' : 'the documents alone'} | ${within(1)} | ${within(5)} |`,
    )
  }
  store.close()
  rmSync(folder, { recursive: true, force: true })
}
