import { setImmediate as pause } from 'node:timers/promises'
import type { UploadProgress } from '../../common/knowledge'
import { Refusal } from '../api/refusal'
import { analyseByRules } from './analyse-by-rules'
import { type AnalysisOptions, type AskModel, analysePart, type Part, type PartAnalysis, summarise } from './analysis'
import { analysisAsMarkdown } from './analysis-as-markdown'
import { mergeGraphs } from './graph'
import type { Passage } from './passages'

/** Characters that a model gets at a time: small models on a person's own machine can't take much more. */
const PART_CHARS = 6000
/** The most parts that are analysed, since each costs a request. Searches find the rest of a document all the same. */
const MAX_PARTS = 100
/** Parts that are analysed at the same time. */
const PARTS_AT_ONCE = 4

const partsOf = (document: string, passages: Passage[]): Part[] => {
  const parts: Part[] = []
  let length = Number.POSITIVE_INFINITY
  for (const passage of passages) {
    if (length + passage.text.length > PART_CHARS) {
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
export const analyseDocument = async (
  name: string,
  passages: Passage[],
  model: AskModel | 'demonstration',
  {
    maxParts = MAX_PARTS,
    signal,
    tell,
    ...options
  }: AnalysisOptions & {
    maxParts?: number
    signal: AbortSignal
    tell: (progress: UploadProgress) => void
  },
) => {
  const parts = partsOf(name, passages)
  const total = Math.min(parts.length, maxParts, MAX_PARTS)
  const analyses: (PartAnalysis | null)[] = Array(total).fill(null)
  const began = performance.now()
  let next = 0
  let feito = 0
  let anySucceeded = false
  const ask = model === 'demonstration' ? null : model
  tell({ fase: 'conceitos', feito, total })
  const analyseNext = async () => {
    while (next < total) {
      signal.throwIfAborted()
      const at = next++
      try {
        // Rules run without any pause, so `pause` lets other requests in.
        analyses[at] = ask ? await analysePart(ask, parts[at], options) : await pause(analyseByRules(parts[at]))
        anySucceeded ||= !!analyses[at]
      } catch (error) {
        if (!anySucceeded || !(error instanceof Refusal)) throw error
      }
      feito++
      const etaSeg = Math.round(((performance.now() - began) / 1000 / feito) * (total - feito))
      tell({ fase: 'conceitos', feito, total, etaSeg })
    }
  }
  await Promise.all(Array.from({ length: PARTS_AT_ONCE }, analyseNext))

  const summaries = analyses.flatMap(analysis => analysis?.summary ?? [])
  let resumo = summaries.join('\n\n')
  if (ask && summaries.length > 1) {
    tell({ fase: 'resumoFinal' })
    // If this fails, the summaries of the parts are used side by side.
    resumo = (await summarise(ask, name, summaries, options).catch(() => '')) || resumo
  }
  const analysed = parts.flatMap(({ passages }, at) => (analyses[at] ? passages : []))
  return {
    passages: parts.flatMap(({ passages }, part) =>
      passages.map((passage, at) => ({ ...passage, words: analyses[part]?.words[at] ?? '', revised: false })),
    ),
    graph: mergeGraphs(analyses.flatMap(analysis => analysis?.graph ?? [])),
    md: analysisAsMarkdown(analyses, options.lang),
    resumo,
    charsTotal: charsOf(passages),
    charsAnalyzed: charsOf(analysed),
    /** Whether more than half of the parts failed. */
    isPoor: analyses.filter(analysis => !analysis).length > total / 2,
  }
}
