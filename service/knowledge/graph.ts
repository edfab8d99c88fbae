import type { KnowledgeGraph, KnowledgeHealth } from '../../common/knowledge'

/** Merges graphs. The first description of a concept is kept, and relations with missing concepts are dropped. */
export const mergeGraphs = (graphs: KnowledgeGraph[]): KnowledgeGraph => {
  const nodes = new Map<string, KnowledgeGraph['nodes'][number]>()
  for (const one of graphs.flatMap(graph => graph.nodes)) if (one.id && !nodes.has(one.id)) nodes.set(one.id, one)
  const edges = new Map<string, KnowledgeGraph['edges'][number]>()
  for (const edge of graphs.flatMap(graph => graph.edges)) {
    const { source, target, relation } = edge
    if (source !== target && nodes.has(source) && nodes.has(target)) {
      edges.set(JSON.stringify([source, target, relation]), edge)
    }
  }
  return { nodes: [...nodes.values()], edges: [...edges.values()] }
}

/** Measures how well the concepts of a base are connected; null if it has none. */
export const healthOf = (
  nodes: { id: string; type: string }[],
  edges: { source: string; target: string }[],
): KnowledgeHealth | null => {
  if (!nodes.length) return null
  const parents = new Map(nodes.map(({ id }) => [id, id]))
  const rootOf = (id: string) => {
    let root = id
    while (parents.get(root) !== root) root = parents.get(root)!
    for (let at = id; at !== root; ) {
      const next = parents.get(at)!
      parents.set(at, root)
      at = next
    }
    return root
  }
  const connected = new Set<string>()
  const pairs = new Set<string>()
  for (const { source, target } of edges) {
    connected.add(source).add(target)
    pairs.add([source, target].sort().join('\n'))
    parents.set(rootOf(source), rootOf(target))
  }
  const byType: KnowledgeHealth['byType'] = {}
  for (const { type } of nodes) byType[type] = (byType[type] ?? 0) + 1
  const count = nodes.length
  return {
    nodes: count,
    edges: edges.length,
    density: count > 1 ? pairs.size / ((count * (count - 1)) / 2) : 0,
    orphanNodes: nodes.filter(({ id }) => !connected.has(id)).length,
    components: nodes.filter(({ id }) => parents.get(id) === id).length,
    byType,
  }
}
