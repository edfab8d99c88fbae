import type { KnowledgeGraph } from '../../common/knowledge'

/** The part of a document's graph that its card shows. It is stored with the message, so it is kept small. */
export interface KnowledgeMap {
  /** Concepts by their type, and how many more there are. */
  groups: { type: string; concepts: { label: string; summary: string }[]; more: number }[]
  /** The concepts with the most relations. */
  most: { label: string; degree: number }[]
  relations: [source: string, relation: string, target: string][]
  moreRelations: number
}

const TYPES = ['conceito', 'processo', 'produto', 'tech', 'pessoa']
const CHIPS_PER_TYPE = 12
const MAX_CONNECTED = 5
const MAX_RELATIONS = 10

/** The map of a graph; undefined if that is empty. */
export const mapOf = ({ nodes, edges }: KnowledgeGraph): KnowledgeMap | undefined => {
  if (!nodes.length && !edges.length) return undefined
  const labels = new Map(nodes.map(({ id, label }) => [id, label || id]))
  const degrees = new Map<string, number>()
  for (const id of edges.flatMap(({ source, target }) => [source, target])) {
    if (labels.has(id)) degrees.set(id, (degrees.get(id) ?? 0) + 1)
  }
  const most = [...degrees].sort(([, a], [, b]) => b - a).slice(0, MAX_CONNECTED)
  return {
    groups: TYPES.flatMap(type => {
      const all = nodes.filter(node => node.type === type)
      const concepts = all.slice(0, CHIPS_PER_TYPE).map(({ id, label, summary }) => ({ label: label || id, summary }))
      return all.length ? { type, concepts, more: all.length - concepts.length } : []
    }),
    most: most.length > 1 ? most.map(([id, degree]) => ({ label: labels.get(id)!, degree })) : [],
    relations: edges
      .slice(0, MAX_RELATIONS)
      .map(({ source, relation, target }) => [
        labels.get(source) ?? source,
        relation || '→',
        labels.get(target) ?? target,
      ]),
    moreRelations: Math.max(0, edges.length - MAX_RELATIONS),
  }
}
