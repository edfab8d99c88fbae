import { knowledgeSummary } from '../../common/console/platform'
import type { Backend } from '../api/route'
import { ownerOf } from '../knowledge/projects'
import { healthOfBase } from '../knowledge/status'
import { postForAdmins, runsPlatform } from './admin'

/** No console shows more at once. */
const MOST = 1000

const day = (time: unknown) => (time === null ? undefined : new Date(Number(time)).toISOString())

/** The bases of projects. Whoever runs the platform sees those of all organisations; what people keep for themselves stays theirs. */
export const addKnowledgeSummary = (backend: Backend) => {
  const { store } = backend
  postForAdmins(backend, knowledgeSummary, {}, async (_, admin) => {
    const { rows } = await store.execute(
      `select p.id, p.name, p.owner, b.id as base, b.updated_at, b.health, b.hits, b.misses, b.last_hit_at,
          (select count(*) from knowledge_docs d where d.base = b.id and d.ready) as docs
        from knowledge_projects p left join knowledge_bases b on b.owner = 'project:' || p.id
        where p.owner = ? or (? and p.owner like 'org:%') order by p.created_at, p.id limit ${MOST}`,
      [ownerOf(admin), +runsPlatform(admin)],
    )
    const projects = []
    for (const row of rows) {
      const { base, health, updated_at: updated } = row
      const known =
        base === null ? null : { id: Number(base), updated: Number(updated), health: health as string | null }
      const { nodes = 0, edges = 0 } = (known && (await healthOfBase(store, known))) ?? {}
      projects.push({
        projectId: String(row.id),
        name: String(row.name),
        orgId: String(row.owner).match(/^org:(.*)/)?.[1],
        nodes,
        edges,
        docs: Number(row.docs),
        hits: Number(row.hits),
        misses: Number(row.misses),
        lastHitAt: day(row.last_hit_at),
        updatedAt: day(updated),
      })
    }
    return { projects }
  })
}
