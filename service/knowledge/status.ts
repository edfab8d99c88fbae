import { setImmediate as pause } from 'node:timers/promises'
import type { KnowledgeHealth, KnowledgeStatus } from '../../common/knowledge'
import type { Store } from '../store'
import type { BaseOwner } from './documents'
import { healthOf } from './graph'

/** The status of a base includes its analyses only if all of them together have at most this many bytes. */
const MAX_ANALYSES_BYTES = 1_000_000
/** Documents whose graphs are read at a time. */
const DOCUMENTS_AT_ONCE = 50

const measure = async (store: Store, docs: number[]) => {
  const nodes = new Map<string, { id: string; type: string }>()
  const edges = new Map<string, { source: string; target: string }>()
  for (let at = 0; at < docs.length; at += DOCUMENTS_AT_ONCE) {
    const batch = docs.slice(at, at + DOCUMENTS_AT_ONCE)
    const condition = `where doc in (${batch.map(() => '?').join()}) order by doc`
    const [concepts, relations] = await store.batch(
      [
        [`select id, type from concepts ${condition}`, batch],
        [`select source, target, relation from relations ${condition}`, batch],
      ],
      'read',
    )
    for (const { id, type } of concepts.rows) if (!nodes.has(id)) nodes.set(id, { id, type })
    for (const { source, target, relation } of relations.rows)
      edges.set(`${source}\n${target}\n${relation}`, { source, target })
    await pause()
  }
  return healthOf([...nodes.values()], [...edges.values()])
}

interface StoredBase {
  id: number
  updated: number
  health: string | null
  hits: number
  misses: number
}

const find = async (store: Store, owner: BaseOwner): Promise<StoredBase | undefined> => {
  const { rows } = await store.execute(
    'select id, updated_at as updated, health, hits, misses from knowledge_bases where owner = ?',
    [owner],
  )
  return rows[0]
}

/** The health of a base, which is measured once after each change and then stored. */
export const healthOfBase = async (
  store: Store,
  { id, updated, health }: Pick<StoredBase, 'id' | 'updated' | 'health'>,
): Promise<KnowledgeHealth | null> => {
  if (health !== null) return JSON.parse(health)
  const { rows } = await store.execute('select id from knowledge_docs where ready and base = ?', [id])
  const measured = await measure(
    store,
    rows.map(row => row.id),
  )
  await store.execute('update knowledge_bases set health = ? where id = ? and updated_at = ?', [
    JSON.stringify(measured),
    id,
    updated,
  ])
  return measured
}

export const countConcepts = async (store: Store, owner: BaseOwner) => {
  const base = await find(store, owner)
  return (base && (await healthOfBase(store, base)))?.nodes ?? 0
}

/** The documents, concepts and statistics of a base. */
export const statusOf = async (
  store: Store,
  owner: BaseOwner,
  mayChange: (document: { addedBy: string }) => boolean,
): Promise<KnowledgeStatus> => {
  const base = await find(store, owner)
  if (!base) return { health: null, stats: { hits: 0, misses: 0 } }
  const health = await healthOfBase(store, base)
  // The page asks for this whenever it shows a base, so the analyses are left out if they are too long.
  const { rows } = await store.execute(
    `with docs as (select * from knowledge_docs where ready and base = ?),
      light as (select sum(octet_length(md) + octet_length(resumo)) <= ${MAX_ANALYSES_BYTES} as yes from docs)
      select key, name, size, added_by as addedBy, date, iif(yes, md, '') as md, iif(yes, resumo, '') as resumo,
      resumo <> '' as learnt, exists (select 1 from passages where doc = docs.id and revised) as revised
      from docs, light order by date, id`,
    [base.id],
  )
  return {
    health,
    meta: {
      docs: rows.map(({ key, name, size, addedBy, date, md, resumo, learnt, revised }) => ({
        key,
        name,
        size,
        date: new Date(date).toISOString(),
        ...(md && { md }),
        ...(resumo && { resumo }),
        isLearnt: !!learnt,
        isRevised: !!revised,
        canChange: mayChange({ addedBy }),
      })),
      nodes: health?.nodes ?? 0,
      edges: health?.edges ?? 0,
      updatedAt: new Date(base.updated).toISOString(),
    },
    stats: { hits: base.hits, misses: base.misses },
  }
}
