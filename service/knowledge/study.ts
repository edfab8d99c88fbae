import { setImmediate as breathe } from 'node:timers/promises'
import type { UploadProgress } from '../../common/knowledge'
import { Refusal } from '../api/refusal'
import { type AskModel, type Lesson, learn, type Part, summarise, type Wishes } from './analysis'
import { mergeGraphs } from './graph'
import type { Passage } from './passages'
import { learnByRule } from './rules'
import { written } from './written'

/** Characters that a model reads at once: small ones on a person's own machine take little more with their answer. */
const PART = 6000
/** A part costs a request: of a longer document the rest can be found, but isn't analysed. */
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
 * Learns from a document, part by part. A part whose analysis fails is passed over and its characters don't count; when an
 * API refuses before anything was learnt, it refuses the whole.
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
  const lane = async () => {
    while (next < total) {
      signal.throwIfAborted()
      const at = next++
      try {
        // Rules never wait for anything, so others would.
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
  await Promise.all(Array.from({ length: LANES }, lane))

  const summaries = lessons.flatMap(lesson => lesson?.summary ?? [])
  let resumo = summaries.join('\n\n')
  if (ask && summaries.length > 1) {
    tell({ fase: 'resumoFinal' })
    // Without it the summaries of the parts stand side by side.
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
    /** Whether most of what was to be analysed was passed over. */
    isPoor: lessons.filter(lesson => !lesson).length > total / 2,
  }
}
