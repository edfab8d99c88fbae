import { contentWordsOf } from '../words'
import { idOf, type Part, type PartAnalysis } from './analysis'

/** Matches names: capitalised words in the middle of a sentence, with the small words between them. */
const NAME = /(?<=[\p{Ll}\d,;:)"”] )\p{Lu}[\p{L}\d-]+(?: (?:d[aeo]s? |of |de la |del )?\p{Lu}[\p{L}\d-]+)*/gu
const LONG_WORD = /\p{L}{6,}/gu

const sentencesOf = (text: string) =>
  text
    .replace(/^(#+ .*|\[.*\]|===.*===)$/gm, '')
    .split(/(?<=[.!?])\s+|\n+|(?<=[。！？])/u)
    .map(sentence => sentence.trim())
    .filter(sentence => sentence.length > 3)

/** The most frequent items, eight at most, that occur at least `minCount` times. */
const mostFrequent = (items: string[], minCount: number) => {
  const counts = new Map<string, number>()
  for (const item of items) counts.set(item, (counts.get(item) ?? 0) + 1)
  return [...counts]
    .filter(([, count]) => count >= minCount)
    .sort((a, b) => b[1] - a[1])
    .slice(0, 8)
    .map(([one]) => one)
}

/** Analyses a part without a model: headings, names and frequent words become concepts, related if they share a sentence. */
export const analyseByRules = ({ passages }: Part): PartAnalysis => {
  const text = passages.map(passage => passage.text).join('\n')
  const sentences = sentencesOf(text)
  const labels = new Set([
    ...[...text.matchAll(/^#+ (.{3,60})$/gm)].map(([, heading]) => heading.trim()).slice(0, 8),
    ...mostFrequent(
      sentences.flatMap(sentence => sentence.match(NAME) ?? []),
      1,
    ),
    ...mostFrequent(
      sentences
        .flatMap(sentence => sentence.toLowerCase().match(LONG_WORD) ?? [])
        .filter(word => contentWordsOf(word).length),
      3,
    ),
  ])
  const nodes = [...labels].flatMap(label => {
    const id = idOf(label)
    const summary = sentences.find(sentence => sentence.includes(label))?.slice(0, 200) ?? ''
    return id ? [{ id, label, type: 'conceito' as const, summary }] : []
  })
  const edges = sentences.flatMap(sentence => {
    const [first, ...others] = nodes.filter(({ label }) => sentence.includes(label))
    return others.map(other => ({ source: first.id, target: other.id, relation: '↔' }))
  })
  return {
    summary: sentences.slice(0, 3).join(' ').slice(0, 600),
    graph: { nodes, edges },
    words: passages.map(() => ''),
  }
}
