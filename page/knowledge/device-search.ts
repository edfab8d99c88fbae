import type { Thread } from '../threads/thread'
import { knowledgeId } from './bases'
import { type DeviceGraph, knowledgeGet } from './device-graph'

const KNOWLEDGE_STOPWORDS = new Set(
  `das dos uma uns umas para por com sem sob sobre entre até após antes depois que não mais muito pouco também como mas nem
  ainda então assim porque quando onde qual quais quem cujo cuja isso isto aquilo ele ela eles elas nós vós você vocês meu
  minha seu sua nosso nossa este esta esse essa aquele aquela foi são ser tem têm está estão era foram será pode devem deve
  vai vão tinha`.split(/\s+/),
)

const CHINESE = /\p{Script=Han}/u

/** The words of a question that are worth searching for. Chinese words are shorter than others. */
const contentWordsOf = (question: string) =>
  [...new Intl.Segmenter(undefined, { granularity: 'word' }).segment(question.toLowerCase())]
    .filter(({ isWordLike }) => isWordLike)
    .map(({ segment }) => segment)
    .filter(word => word.length > (CHINESE.test(word) ? 1 : 2) && !KNOWLEDGE_STOPWORDS.has(word))

const MAX_CONCEPTS = 5
const MAX_RELATIONS = 12
const MAX_TEXT_CHARS = 1500

/** What a graph knows about a question, as text for a model; empty if nothing. */
export const findInGraph = ({ nodes, edges }: Pick<DeviceGraph, 'nodes' | 'edges'>, question: string) => {
  const words = contentWordsOf(question)
  const score = ({ label, summary = '' }: DeviceGraph['nodes'][number]) =>
    words.reduce(
      (sum, word) =>
        sum + (label.toLowerCase().includes(word) ? 2 : 0) + (summary.toLowerCase().includes(word) ? 1 : 0),
      0,
    )
  const best = nodes
    .map(node => ({ node, points: score(node) }))
    .filter(({ points }) => points)
    .sort((a, b) => b.points - a.points)
    .slice(0, MAX_CONCEPTS)
    .map(({ node }) => node)
  if (!best.length) return ''

  const byId = new Map(nodes.map(node => [node.id, node]))
  const topIds = new Set(best.map(({ id }) => id))
  const related = edges.filter(({ source, target }) => topIds.has(source) || topIds.has(target))
  const neighbourIds = new Set(related.flatMap(({ source, target }) => [source, target]).filter(id => !topIds.has(id)))
  const neighbours = [...neighbourIds].slice(0, MAX_CONCEPTS).flatMap(id => byId.get(id) ?? [])
  const concepts = [...best, ...neighbours].map(({ label, summary }) => label + (summary ? ` (${summary})` : ''))
  const nameOf = (id: string) => byId.get(id)?.label ?? id
  const relations = related
    .slice(0, MAX_RELATIONS)
    .map(({ source, relation, target }) => `${nameOf(source)} → "${relation || '?'}" → ${nameOf(target)}`)
  const text = [
    '[CONHECIMENTO DESTA CONVERSA]',
    `Conceitos: ${concepts.join('; ')}`,
    ...(relations.length ? [`Relações: ${relations.join('; ')}`] : []),
    'Use este contexto quando pertinente.',
  ].join('\n')
  return text.length > MAX_TEXT_CHARS ? `${text.slice(0, MAX_TEXT_CHARS - 3)}...` : text
}

/** What a thread's graph on this device knows about a question, as text for a model; empty if nothing. */
export const consultarGrafoLocal = async (thread: Thread, question: string) => {
  const graph = await knowledgeGet(knowledgeId(thread))
  return graph ? findInGraph(graph, question) : ''
}
