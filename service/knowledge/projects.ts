import { randomUUID } from 'node:crypto'
import type { KnowledgeBase, KnowledgeProject } from '../../common/knowledge'
import { Refusal } from '../api/refusal'
import type { Caller } from '../api/route'
import type { Store } from '../store'
import type { BaseOwner } from './documents'

const personalOwnerOf = ({ uid }: Caller) => `person:${uid}`

/** The owner of a project that the caller creates: their organisation, or else they themselves. */
export const projectOwnerOf = (caller: Caller) =>
  caller.member?.orgId ? `org:${caller.member.orgId}` : personalOwnerOf(caller)

export const mayManage = ({ member }: Caller) => !member?.orgId || ['orgadmin', 'superadmin'].includes(member.role)

/** Tells which documents the caller may change: in a project that others manage, only those that the caller added. */
export const mayChange =
  (caller: Caller, base: BaseOwner) =>
  ({ addedBy }: { addedBy: string }) =>
    base.startsWith('thread:') || mayManage(caller) || addedBy === caller.uid

export const openProjects = async (store: Store) => {
  await store.makeTables(
    { knowledge_projects: 'id text primary key, owner text not null, name text not null, created_at integer not null' },
    { knowledge_projects_owner: 'knowledge_projects (owner, created_at)' },
  )

  const demandManager = (caller: Caller) => {
    if (!mayManage(caller)) throw new Refusal(403, 'Só um administrador da organização pode fazer isso.')
  }

  /**
   * The base of a project. Throws if the caller may not see it or, with `toManage`, not manage it. A SuperAdmin manages the
   * projects of all organisations, without seeing what is in them.
   */
  const baseOf = async (caller: Caller, projectId: string, toManage = false): Promise<BaseOwner> => {
    const isOfAnyOrg = toManage && caller.member?.role === 'superadmin'
    const { rows } = await store.execute(
      `select owner from knowledge_projects where id = ? and (owner in (?, ?) or (? and owner like 'org:%'))`,
      [projectId, projectOwnerOf(caller), personalOwnerOf(caller), Number(isOfAnyOrg)],
    )
    if (!rows.length) throw new Refusal(404, 'Este projeto de conhecimento não existe ou não é seu.')
    if (toManage && rows[0].owner !== personalOwnerOf(caller)) demandManager(caller)
    return `project:${projectId}`
  }

  return {
    /** The organisation's projects, then the caller's own from before they joined it. */
    async list(caller: Caller): Promise<KnowledgeProject[]> {
      const { rows } = await store.execute(
        'select id, name, owner from knowledge_projects where owner in (?, ?) order by owner, created_at, id',
        [projectOwnerOf(caller), personalOwnerOf(caller)],
      )
      return rows.map(({ id, name, owner }) => ({ id, name, isOwn: owner === personalOwnerOf(caller) }))
    },
    async create(caller: Caller, name: string) {
      demandManager(caller)
      const id = randomUUID()
      await store.execute('insert into knowledge_projects values (?, ?, ?, ?)', [
        id,
        projectOwnerOf(caller),
        name,
        Date.now(),
      ])
      return id
    },
    async rename(caller: Caller, projectId: string, name: string) {
      await baseOf(caller, projectId, true)
      await store.execute('update knowledge_projects set name = ? where id = ?', [name, projectId])
    },
    async remove(caller: Caller, projectId: string) {
      await baseOf(caller, projectId, true)
      await store.execute('delete from knowledge_projects where id = ?', [projectId])
    },
    baseOf,
    /** The base that a request names. With `toClear`, the caller has to be its manager. */
    async requestedBase(caller: Caller, base: KnowledgeBase, toClear = false): Promise<BaseOwner> {
      if (base.scope === 'thread') return `thread:${caller.uid}:${base.threadId}`
      return baseOf(caller, base.projectId, toClear)
    },
  }
}

export type Projects = Awaited<ReturnType<typeof openProjects>>
