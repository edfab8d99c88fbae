import { withPassages } from '../models/passages'
import type { Store } from '../store'
import { fold, topicsOf, withoutPoliteness } from '../words'
import { type BaseOwner, baseOf } from './documents'
import { type Found, findPassages, wholeBases } from './finding'

/** What some bases know about a question. */
export interface Knowing {
  /** The text for the model; empty if they know nothing. */
  text: string
  /** The documents that were found for the question. */
  sources: { name: string }[]
  /** The bases that have these documents. */
  answered: BaseOwner[]
}

type Quoted = Pick<Found, 'id' | 'base' | 'name' | 'heads' | 'text' | 'date'>

/** The most characters of whole bases, or of the summaries of all documents, that go with a question. */
const BUDGET = 16_000
/** The most characters of found passages: the right one is nearly always among the first. */
const FOUND = 10_000
/** The most characters of all summaries that go with passages, and of a single summary. */
const SUMMARIES = 6000
const SUMMARY_LENGTH = 1500
/** Characters below which a shortened summary would say nothing. */
const SHORTEST = 400
/** Characters that are used of each end of a long question. */
const END = 1000

/** Matches a request for a summary, which no single passage can answer. */
const SUMMARY =
  /\b(?:(?:fac?[az]|make|write|haz)\w* (?:um |an? |un )?)?(?:resum|sintes|sintet|summar|overview|tldr)\w*|(?:сдела\p{L}* )?(?:кратк|итог)\p{L}*|总结|概括|摘要/gu
/** Matches words for documents in general. */
const DOCUMENTS =
  /\b(documentos?|documents?|arquivos?|bases? de conhecimento|files?|archivos?)\b|(документ|файл)\p{L}*|文件|文档/gu

/** Cuts the middle out of a question with a pasted text: its two ends say what is asked. */
const endsOf = (question: string) =>
  question.length > 2 * END ? `${question.slice(0, END)}\n${question.slice(-END)}` : question

/** The first items whose texts together fit into `budget`. */
const within = <T extends { text: string }>(all: T[], budget: number): T[] => {
  let length = 0
  const end = all.findIndex(({ text }) => (length += text.length) > budget)
  return end < 0 ? all : all.slice(0, end)
}

/** The summaries of documents, or the beginning of those that have none. */
const summaries = async (store: Store, where: string, args: number[]): Promise<(Quoted & { total: number })[]> => {
  const { rows } = await store.execute(
    `select id, base, name, date, iif(resumo <> '', 'resumo', 'início') as heads, substr(iif(resumo <> '', resumo,
        coalesce((select text from passages where doc = d.id order by id limit 1), '')), 1, ${SUMMARY_LENGTH}) as text,
        count(*) over () as total
      from knowledge_docs d where ready and ${where} order by date desc, id desc limit ${BUDGET / SHORTEST}`,
    args,
  )
  return rows
}

const marks = (list: unknown[]) => list.map(() => '?').join()

/** The summaries of all documents, the newest first, each cut to its share of `BUDGET`. The last says how many are left out. */
const allSummaries = async (store: Store, bases: number[]): Promise<Quoted[]> => {
  const all = await summaries(store, `base in (${marks(bases)})`, bases)
  const told = all.map(one => ({ ...one, text: one.text.slice(0, Math.floor(BUDGET / all.length)) }))
  const left = (all[0]?.total ?? 0) - all.length
  if (left) told.at(-1)!.text += `\n\n[... ${left} documentos mais antigos omitidos]`
  return told
}

/** The summaries of the documents that the passages are from, in the same order. */
const summariesFor = async (store: Store, found: Found[]) => {
  const docs = [...new Set(found.map(({ doc }) => doc))]
  const all = await summaries(store, `id in (${marks(docs)})`, docs)
  return within(
    all.sort((a, b) => docs.indexOf(a.id) - docs.indexOf(b.id)),
    SUMMARIES,
  )
}

const NOTHING: Knowing = { text: '', sources: [], answered: [] }

/**
 * The knowledge that goes with the last question. Small bases go as a whole, so that the model can also use what shares no word
 * with the question. But only documents that the search finds count as sources.
 */
export const knowledgeFor = async (store: Store, owners: BaseOwner[], asked: string[]): Promise<Knowing> => {
  const before = asked.slice(-3, -1).map(endsOf)
  const last = withoutPoliteness(fold(endsOf(asked.at(-1) ?? '')))
  const topic = last.replace(SUMMARY, ' ')
  const sumsUp = topic !== last
  const others = topic.replace(DOCUMENTS, ' ')
  const namesAll = sumsUp && others !== topic
  // After other questions, "sum that up" is about them, not about all documents.
  const isAboutAll = !topicsOf(others).length && (others !== topic || (sumsUp && !before.length))
  const isAboutSomething = isAboutAll || [...before, topic].some(question => topicsOf(question).length)
  if (!/[\p{L}\p{N}]/u.test(last) || !isAboutSomething) return NOTHING

  const ids = await Promise.all(owners.map(owner => baseOf(store, owner)))
  const bases = ids.filter(base => base !== null)
  if (!bases.length) return NOTHING
  const questions = namesAll ? [others] : [...before, topic]
  const found = isAboutAll ? [] : within(await findPassages(store, bases, questions), FOUND)
  // If nothing is found, the other words only say how to sum up, as in "the documents, in five lines".
  const told =
    isAboutAll || (namesAll && !found.length)
      ? await allSummaries(store, bases)
      : sumsUp
        ? await summariesFor(store, found)
        : []
  const whole = (await wholeBases(store, bases, BUDGET)) ?? []
  const rest = whole.filter(one => !found.some(({ id }) => id === one.id))
  const passages = [...told, ...found, ...rest]
  const sources = [...told, ...found]
  return {
    text: passages.length ? withPassages(passages) : '',
    sources: [...new Set(sources.map(({ name }) => name))].map(name => ({ name })),
    answered: owners.filter((_, at) => sources.some(({ base }) => base === ids[at])),
  }
}
