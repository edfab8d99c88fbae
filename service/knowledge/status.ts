import { setImmediate as breathe } from 'node:timers/promises'
import type { KnowledgeHealth, KnowledgeStatus } from '../../common/knowledge'
import type { Store } from '../store'
import type { BaseOwner } from './documents'
import { healthOf } from './graph'

/** Documents whose graphs are read at once. */
const STEP = 50

const measure = async (store: Store, docs: number[]) => {
  const nodes = new Map<string, { id: string; type: string }>()
  const edges = new Map<string, { source: string; target: string }>()
  for (let at = 0; at < docs.length; at += STEP) {
    const some = docs.slice(at, at + STEP)
    const within = `where doc in (${some.map(() => '?').join()}) order by doc`
    const [concepts, relations] = await store.batch(
      [
        { sql: `select id, type from concepts ${within}`, args: some },
        { sql: `select source, target, relation from relations ${within}`, args: some },
      ],
      'read',
    )
    for (const { id, type } of concepts.rows as unknown as { id: string; type: string }[])
      if (!nodes.has(id)) nodes.set(id, { id, type })
    for (const { source, target, relation } of relations.rows as unknown as Record<string, string>[])
      edges.set(`${source}\n${target}\n${relation}`, { source, target })
    await breathe()
  }
  return healthOf([...nodes.values()], [...edges.values()])
}

interface Kept {
  id: number
  updated: number
  health: string | null
  hits: number
  misses: number
}

/** What a base holds and how well it hangs together, which is worked out once after each change. */
export const statusOf = async (
  store: Store,
  owner: BaseOwner,
  mayChange: (addedBy: string) => boolean,
): Promise<KnowledgeStatus> => {
  const found = await store.execute({
    sql: 'select id, updated_at as updated, health, hits, misses from knowledge_bases where owner = ?',
    args: [owner],
  })
  if (!found.rows.length) return { health: null, stats: { hits: 0, misses: 0 } }
  const { id: base, updated, health: known, hits, misses } = found.rows[0] as unknown as Kept
  const { rows } = await store.execute({
    sql: `select id, key, name, size, added_by, date, md, resumo from knowledge_docs where ready and base = ?
      order by date, id`,
    args: [base],
  })
  let health: KnowledgeHealth | null = known === null ? null : JSON.parse(known)
  if (known === null) {
    health = await measure(
      store,
      rows.map(({ id }) => Number(id)),
    )
    await store.execute({
      sql: 'update knowledge_bases set health = ? where id = ? and updated_at = ?',
      args: [JSON.stringify(health), base, updated],
    })
  }
  return {
    health,
    meta: {
      docs: rows.map(({ key, name, size, added_by, date, md, resumo }) => ({
        key: String(key),
        name: String(name),
        size: Number(size),
        date: new Date(Number(date)).toISOString(),
        ...(md && { md: String(md) }),
        ...(resumo && { resumo: String(resumo) }),
        canChange: mayChange(String(added_by)),
      })),
      nodes: health?.nodes ?? 0,
      edges: health?.edges ?? 0,
      updatedAt: new Date(updated).toISOString(),
    },
    stats: { hits, misses },
  }
}
