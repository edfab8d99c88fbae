import { setImmediate as breathe } from 'node:timers/promises'
import type { UploadProgress } from '../../common/knowledge'
import { Refusal } from '../api/refusal'
import { type AskModel, type Lesson, learn, type Part, summarise, type Wishes } from './analysis'
import { mergeGraphs } from './graph'
import type { Passage } from './passages'
import { learnByRule } from './rules'
import { written } from './written'

/** Characters that a model gets at a time: small models on a person's own machine can't take much more. */
const PART = 6000
/** The most parts that are analysed, since each costs a request. Searches find the rest of a document all the same. */
const MOST_PARTS = 100
/** Parts that are analysed at the same time. */
const LANES = 4

const partsOf = (document: string, passages: Passage[]): Part[] => {
  const parts: Part[] = []
  let length = Number.POSITIVE_INFINITY
  for (const passage of passages) {
    if (length + passage.text.length > PART) {
      parts.push({ document, passages: [] })
      length = 0
    }
    parts.at(-1)!.passages.push(passage)
    length += passage.text.length
  }
  return parts
}

const charsOf = (passages: Passage[]) => passages.reduce((sum, { text }) => sum + text.length, 0)

/**
 * Analyses a document part by part. A part that fails is skipped, and its characters don't count as analysed. But if the API
 * refuses before any part has succeeded, this throws.
 */
export const study = async (
  name: string,
  passages: Passage[],
  model: AskModel | 'demonstration',
  {
    maxParts = MOST_PARTS,
    signal,
    tell,
    ...wishes
  }: Wishes & {
    maxParts?: number
    signal: AbortSignal
    tell: (progress: UploadProgress) => void
  },
) => {
  const parts = partsOf(name, passages)
  const total = Math.min(parts.length, maxParts, MOST_PARTS)
  const lessons: (Lesson | null)[] = Array(total).fill(null)
  const began = performance.now()
  let next = 0
  let feito = 0
  let learnt = false
  const ask = model === 'demonstration' ? null : model
  tell({ fase: 'conceitos', feito, total })
  const work = async () => {
    while (next < total) {
      signal.throwIfAborted()
      const at = next++
      try {
        // Rules run without any pause, so `breathe` lets other requests in.
        lessons[at] = ask ? await learn(ask, parts[at], wishes) : await breathe(learnByRule(parts[at]))
        learnt ||= !!lessons[at]
      } catch (error) {
        if (!learnt || !(error instanceof Refusal)) throw error
      }
      feito++
      const etaSeg = Math.round(((performance.now() - began) / 1000 / feito) * (total - feito))
      tell({ fase: 'conceitos', feito, total, etaSeg })
    }
  }
  await Promise.all(Array.from({ length: LANES }, work))

  const summaries = lessons.flatMap(lesson => lesson?.summary ?? [])
  let resumo = summaries.join('\n\n')
  if (ask && summaries.length > 1) {
    tell({ fase: 'resumoFinal' })
    // If this fails, the summaries of the parts are used side by side.
    resumo = (await summarise(ask, name, summaries, wishes).catch(() => '')) || resumo
  }
  const analysed = parts.flatMap(({ passages }, at) => (lessons[at] ? passages : []))
  return {
    passages: parts.flatMap(({ passages }, part) =>
      passages.map((one, at) => ({ ...one, words: lessons[part]?.words[at] ?? '', revised: false })),
    ),
    graph: mergeGraphs(lessons.flatMap(lesson => lesson?.graph ?? [])),
    md: written(lessons, wishes.lang),
    resumo,
    charsTotal: charsOf(passages),
    charsAnalyzed: charsOf(analysed),
    /** Whether more than half of the parts failed. */
    isPoor: lessons.filter(lesson => !lesson).length > total / 2,
  }
}
