import type { KnowledgeGraph, KnowledgeStatus } from '../../common/knowledge'
import { transact } from '../kernel/database'

/** What a thread's documents taught, on this device alone. */
export interface DeviceGraph {
  /** The id that the thread was created with. */
  threadId: number
  nodes: KnowledgeGraph['nodes']
  edges: KnowledgeGraph['edges']
  /** In the order of their reading. */
  docs: { name: string; date: string; size: number }[]
  /** ISO 8601. */
  updatedAt: string
}

const open = () =>
  new Promise<IDBDatabase>((done, fail) => {
    const request = indexedDB.open('velmora-knowledge', 1)
    request.onupgradeneeded = () => request.result.createObjectStore('graphs', { keyPath: 'threadId' })
    request.onsuccess = () => done(request.result)
    request.onerror = () => fail(request.error)
  })

/** Ends when the work is on disk. */
const within = async <T>(mode: IDBTransactionMode, work: (graphs: IDBObjectStore) => IDBRequest<T>) => {
  const database = await open()
  try {
    return await new Promise<T>((done, fail) => {
      const transaction = transact(database, 'graphs', mode)
      const request = work(transaction.objectStore('graphs'))
      transaction.oncomplete = () => done(request.result)
      transaction.onabort = () => fail(transaction.error)
    })
  } finally {
    database.close()
  }
}

export const knowledgeGet = (threadId: number): Promise<DeviceGraph | undefined> =>
  within('readonly', graphs => graphs.get(threadId))

export const knowledgeSave = (graph: DeviceGraph) => within('readwrite', graphs => graphs.put(graph))

export const knowledgeDelete = (threadIds: number[]) =>
  within('readwrite', graphs => {
    for (const threadId of threadIds) graphs.delete(threadId)
    return graphs.count()
  })

/** Told as the service tells of its bases. Single documents can't be taken out of a graph. */
export const deviceStatus = async (threadId: number): Promise<KnowledgeStatus> => {
  const graph = await knowledgeGet(threadId)
  const stats = { hits: 0, misses: 0 }
  if (!graph) return { health: null, stats }
  const { nodes, edges, docs, updatedAt } = graph
  return {
    health: null,
    stats,
    meta: {
      docs: docs.map(doc => ({ ...doc, key: '', canChange: false })),
      nodes: nodes.length,
      edges: edges.length,
      updatedAt,
    },
  }
}
