import type { KnowledgeGraph, KnowledgeStatus } from '../../common/knowledge'
import { newFeatureDatabase } from '../kernel/feature-database'

/** The knowledge of a thread that is stored on this device alone. */
export interface DeviceGraph {
  /** The id that the thread was created with. */
  threadId: number
  nodes: KnowledgeGraph['nodes']
  edges: KnowledgeGraph['edges']
  /** In the order in which they were analysed. */
  docs: { name: string; date: string; size: number }[]
  /** ISO 8601. */
  updatedAt: string
}

const inGraphs = newFeatureDatabase('velmora-knowledge', 'graphs', { keyPath: 'threadId' })

export const knowledgeGet = (threadId: number): Promise<DeviceGraph | undefined> =>
  inGraphs(graphs => graphs.get(threadId))

/** Changes a thread's graph in one transaction, so that a deletion meanwhile stays. Resolves to the new graph. */
export const knowledgeSave = async (threadId: number, add: (known?: DeviceGraph) => DeviceGraph) => {
  const before = await inGraphs(graphs => {
    const request: IDBRequest<DeviceGraph | undefined> = graphs.get(threadId)
    request.onsuccess = () => graphs.put(add(request.result))
    return request
  })
  return add(before)
}

export const knowledgeDelete = (threadIds: number[]) =>
  inGraphs(graphs => {
    for (const threadId of threadIds) graphs.delete(threadId)
    return graphs.count()
  })

/** Describes a thread's graph as the service describes its bases. Single documents can't be removed from a graph. */
export const deviceStatus = async (threadId: number): Promise<KnowledgeStatus> => {
  const graph = await knowledgeGet(threadId)
  const stats = { hits: 0, misses: 0 }
  if (!graph) return { health: null, stats }
  const { nodes, edges, docs, updatedAt } = graph
  return {
    health: null,
    stats,
    meta: {
      docs: docs.map(doc => ({ ...doc, key: '', isLearnt: true, canChange: false })),
      nodes: nodes.length,
      edges: edges.length,
      updatedAt,
    },
  }
}
