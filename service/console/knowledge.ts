import { knowledgeSummary } from '../../common/console/platform'
import type { Backend } from '../api/route'
import { projectOwnerOf } from '../knowledge/projects'
import { healthOfBase } from '../knowledge/status'
import { addAdminRoute, isSuperadmin } from './admin'

/** The most projects in the list. */
const MAX_PROJECTS = 1000

const isoTime = (time: number | null) => (time === null ? undefined : new Date(time).toISOString())

/** The size and use of projects' knowledge bases. A SuperAdmin sees all organisations, but no other person's own projects. */
export const addKnowledgeSummary = (backend: Backend) => {
  const { store } = backend
  addAdminRoute(backend, knowledgeSummary, {}, async (_, admin) => {
    const { rows } = await store.execute(
      `select p.id as projectId, p.name, p.owner, b.id, b.updated_at as updated, b.health, coalesce(b.hits, 0) as hits,
          coalesce(b.misses, 0) as misses, b.last_hit_at as lastHit,
          (select count(*) from knowledge_docs d where d.base = b.id and d.ready) as docs
        from knowledge_projects p left join knowledge_bases b on b.owner = 'project:' || p.id
        where p.owner = ? or (? and p.owner like 'org:%') order by p.created_at, p.id limit ${MAX_PROJECTS}`,
      [projectOwnerOf(admin), +isSuperadmin(admin)],
    )
    const projects = []
    for (const { id, updated, health, owner, lastHit, ...project } of rows) {
      const { nodes = 0, edges = 0 } = (id && (await healthOfBase(store, { id, updated, health }))) ?? {}
      projects.push({
        ...project,
        orgId: owner.match(/^org:(.*)/)?.[1],
        nodes,
        edges,
        lastHitAt: isoTime(lastHit),
        updatedAt: isoTime(updated),
      })
    }
    return { projects }
  })
}
