import { withPassages } from '../models/passages'
import type { Store } from '../store'
import { fold, topicsOf, withoutPoliteness } from '../words'
import { type BaseOwner, baseOf } from './documents'
import { type Found, findPassages, wholeBases } from './finding'

/** What some bases know about a question. */
export interface Knowing {
  /** For the model; empty when they know nothing. */
  text: string
  /** The documents that it was taken from. */
  sources: { name: string }[]
  /** The bases that these documents stand in. */
  answered: BaseOwner[]
}

type Quoted = Pick<Found, 'id' | 'base' | 'name' | 'heads' | 'text' | 'date'>

/** Characters of all that goes with a question from a base that fits whole, or from all summaries. */
const BUDGET = 16_000
/** Of passages that were found: the right one is nearly always among the first. */
const FOUND = 10_000
/** Characters of the summaries that go beside passages, and of one. */
const SUMMARIES = 6000
const SUMMARY_LENGTH = 1500
/** With fewer characters, a summary says nothing. */
const SHORTEST = 400
/** Characters of a long question that are looked at on either side. */
const END = 1000

/** Wants to hear what documents say as a whole, which no single passage tells. */
const SUMMARY =
  /\b(?:(?:fac?[az]|make|write|haz)\w* (?:um |an? |un )?)?(?:resum|sintes|sintet|summar|overview|tldr)\w*|(?:сдела\p{L}* )?(?:кратк|итог)\p{L}*|总结|概括|摘要/gu
/** Names documents without saying which. */
const DOCUMENTS =
  /\b(documentos?|documents?|arquivos?|bases? de conhecimento|files?|archivos?)\b|(документ|файл)\p{L}*|文件|文档/gu

/** Of a question with a whole text in it, its two ends say what is asked. */
const endsOf = (question: string) =>
  question.length > 2 * END ? `${question.slice(0, END)}\n${question.slice(-END)}` : question

/** The first of them that fit together. */
const within = <T extends { text: string }>(all: T[], budget: number): T[] => {
  let length = 0
  const end = all.findIndex(({ text }) => (length += text.length) > budget)
  return end < 0 ? all : all.slice(0, end)
}

/** What documents say as a whole. One that has no summary tells by its beginning what it is. */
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

/** Of the documents of some bases, the newest first. Each gets its share of the room, and the last says how many are left. */
const allSummaries = async (store: Store, bases: number[]): Promise<Quoted[]> => {
  const all = await summaries(store, `base in (${marks(bases)})`, bases)
  const told = all.map(one => ({ ...one, text: one.text.slice(0, Math.floor(BUDGET / all.length)) }))
  const left = (all[0]?.total ?? 0) - all.length
  if (left) told.at(-1)!.text += `\n\n[... ${left} documentos mais antigos omitidos]`
  return told
}

/** Of the documents that these passages stand in, in the same order. */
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
 * What goes with the last of these questions. A base that fits whole goes whole: then the model finds also what shares no
 * word with the question. Only what was found by its words counts as a source.
 */
export const knowledgeFor = async (store: Store, owners: BaseOwner[], asked: string[]): Promise<Knowing> => {
  const before = asked.slice(-3, -1).map(endsOf)
  const last = withoutPoliteness(fold(endsOf(asked.at(-1) ?? '')))
  const topic = last.replace(SUMMARY, ' ')
  const sumsUp = topic !== last
  const others = topic.replace(DOCUMENTS, ' ')
  // "Sum that up" is about what was asked before.
  const namesAll = sumsUp && others !== topic
  const isAboutAll = !topicsOf(others).length && (others !== topic || (sumsUp && !before.length))
  const isAboutSomething = isAboutAll || [...before, topic].some(question => topicsOf(question).length)
  if (!/[\p{L}\p{N}]/u.test(last) || !isAboutSomething) return NOTHING

  const ids = await Promise.all(owners.map(owner => baseOf(store, owner)))
  const bases = ids.filter(base => base !== null)
  if (!bases.length) return NOTHING
  const questions = namesAll ? [others] : [...before, topic]
  const found = isAboutAll ? [] : within(await findPassages(store, bases, questions), FOUND)
  // What none of them is about says how to sum them up: "the documents, in five lines".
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
