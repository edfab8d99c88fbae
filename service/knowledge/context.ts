import { beginning } from '../../common/text'
import { passagesForModel } from '../models/passages-for-model'
import type { Store } from '../store'
import { fold, topicsOf, withoutPoliteness } from '../words'
import { type BaseOwner, baseIdOf } from './documents'
import { type FoundPassage, findPassages, wholeBases } from './find-passages'

/** What some bases know about a question. */
export interface FoundKnowledge {
  /** The text for the model; empty if they know nothing. */
  text: string
  /** The documents that the question is about, without those that only go along with their base. */
  sources: { name: string }[]
  /** The bases that have these documents. */
  answered: BaseOwner[]
}

type Quoted = Pick<FoundPassage, 'id' | 'base' | 'name' | 'heads' | 'text' | 'date'>

/** The most characters of whole bases, or of the summaries of all documents, that go with a question. */
const MAX_WHOLE_CHARS = 16_000
/** The most characters of found passages: the right one is nearly always among the first. */
const MAX_FOUND_CHARS = 10_000
/** The most characters of all summaries that go with passages, and of a single summary. */
const MAX_SUMMARIES_CHARS = 6000
const MAX_SUMMARY_CHARS = 1500
/** Characters of a document's beginning that go with its passages. */
const OPENING_CHARS = 500
/** Characters below which a shortened summary would say nothing. */
const MIN_SUMMARY_CHARS = 400
/** Characters that are used of each end of a long question. */
const END_CHARS = 1000

/** Matches a request for a summary, which no single passage can answer. */
const SUMMARY =
  /\b(?:(?:fac?[az]|make|write|haz)\w* (?:um |an? |un )?)?(?:resum|sintes|sintet|summar|overview|tldr)\w*|(?:сдела\p{L}* )?(?:кратк|итог)\p{L}*|总结|概括|摘要/gu
/** Matches words for documents in general. */
const DOCUMENTS =
  /\b(documentos?|documents?|arquivos?|bases? de conhecimento|files?|archivos?)\b|(документ|файл)\p{L}*|文件|文档/gu

/** Cuts the middle out of a question with a pasted text: its two ends say what is asked. */
const endsOf = (question: string) =>
  question.length > 2 * END_CHARS ? `${question.slice(0, END_CHARS)}\n${question.slice(-END_CHARS)}` : question

/** The first items whose texts together fit into `budget`. */
const fitToBudget = <T extends { text: string }>(items: T[], budget: number): T[] => {
  let length = 0
  const end = items.findIndex(({ text }) => (length += text.length) > budget)
  return end < 0 ? items : items.slice(0, end)
}

/** Cuts the text of each item to `length` characters. */
const shortened = <T extends { text: string }>(items: T[], length: number): T[] =>
  items.map(one => ({ ...one, text: beginning(one.text, length) }))

/** The beginning of the document `d`: its first passage may be nothing but the number of pages. */
const OPENING_SQL = `coalesce((select group_concat(text, char(10)) from
  (select text from passages where doc = d.id order by id limit 2)), '')`

/** The summaries of documents, or the beginning of those that have none. */
const summaries = async (store: Store, where: string, args: number[]): Promise<(Quoted & { total: number })[]> => {
  const { rows } = await store.execute(
    `select id, base, name, date, iif(resumo <> '', 'resumo', 'início') as heads,
        iif(resumo <> '', substr(resumo, 1, ${2 * MAX_SUMMARY_CHARS}), ${OPENING_SQL}) as text, count(*) over () as total
      from knowledge_docs d where ready and ${where} order by date desc, id desc limit ${MAX_WHOLE_CHARS / MIN_SUMMARY_CHARS}`,
    args,
  )
  return shortened(rows, MAX_SUMMARY_CHARS)
}

const placeholders = (list: unknown[]) => list.map(() => '?').join()

/** The summaries of all documents, the newest first, each cut to its share of the limit. The last says how many are left out. */
const allSummaries = async (store: Store, bases: number[]): Promise<Quoted[]> => {
  const found = await summaries(store, `base in (${placeholders(bases)})`, bases)
  const shares = shortened(found, Math.floor(MAX_WHOLE_CHARS / found.length))
  const omitted = (found[0]?.total ?? 0) - found.length
  if (omitted) shares.at(-1)!.text += `\n\n[... ${omitted} documentos mais antigos omitidos]`
  return shares
}

/** The summaries of the documents that the passages are from, in the same order. */
const summariesFor = async (store: Store, found: FoundPassage[]) => {
  const docs = [...new Set(found.map(({ doc }) => doc))]
  const ofDocs = await summaries(store, `id in (${placeholders(docs)})`, docs)
  return fitToBudget(
    ofDocs.sort((a, b) => docs.indexOf(a.id) - docs.indexOf(b.id)),
    MAX_SUMMARIES_CHARS,
  )
}

/** The beginnings of the documents that the passages are from: they tell who wrote a document, and when. */
const openingsFor = async (store: Store, found: FoundPassage[]): Promise<Quoted[]> => {
  const docs = [...new Set(found.map(({ doc }) => doc))]
  const { rows } = await store.execute(
    `select (select min(id) from passages where doc = d.id) as id, base, name, date, 'início' as heads, ${OPENING_SQL} as text
      from knowledge_docs d where ready and id in (${placeholders(docs)})`,
    docs,
  )
  return shortened(rows, OPENING_CHARS)
}

const NOTHING: FoundKnowledge = { text: '', sources: [], answered: [] }

/**
 * The knowledge that goes with the last question. Small bases go as a whole, so that the model can also use what shares no word
 * with the question. Documents that only go along with their base don't count as sources.
 */
export const knowledgeFor = async (store: Store, owners: BaseOwner[], asked: string[]): Promise<FoundKnowledge> => {
  const earlier = asked.slice(-3, -1).map(endsOf)
  const last = withoutPoliteness(fold(endsOf(asked.at(-1) ?? '')))
  const topic = last.replace(SUMMARY, ' ')
  const wantsSummary = topic !== last
  const subject = topic.replace(DOCUMENTS, ' ')
  const namesDocuments = wantsSummary && subject !== topic
  // After other questions, "sum that up" is about them, not about all documents.
  const isAboutAll = !topicsOf(subject).length && (subject !== topic || (wantsSummary && !earlier.length))
  const isAboutSomething = isAboutAll || [...earlier, topic].some(question => topicsOf(question).length)
  if (!/[\p{L}\p{N}]/u.test(last) || !isAboutSomething) return NOTHING

  const ids = await Promise.all(owners.map(owner => baseIdOf(store, owner)))
  const bases = ids.filter(base => base !== null)
  if (!bases.length) return NOTHING
  const questions = namesDocuments ? [subject] : [...earlier, topic]
  const found = isAboutAll ? [] : fitToBudget(await findPassages(store, bases, questions), MAX_FOUND_CHARS)
  // If nothing is found, the other words only say how to sum up, as in "the documents, in five lines".
  const docSummaries =
    isAboutAll || (namesDocuments && !found.length)
      ? await allSummaries(store, bases)
      : wantsSummary
        ? await summariesFor(store, found)
        : []
  const around = (await wholeBases(store, bases, MAX_WHOLE_CHARS)) ?? (await openingsFor(store, found))
  const others = around.filter(one => !found.some(({ id }) => id === one.id))
  const passages = [...docSummaries, ...found, ...others]
  const sources = [...docSummaries, ...found]
  return {
    text: passages.length ? passagesForModel(passages) : '',
    sources: [...new Set(sources.map(({ name }) => name))].map(name => ({ name })),
    answered: owners.filter((_, at) => sources.some(({ base }) => base === ids[at])),
  }
}
