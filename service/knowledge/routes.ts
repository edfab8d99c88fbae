import { isBasedOn } from '../../common/concurrent-edits'
import {
  clearKnowledge,
  clearThreadKnowledge,
  copyThreadKnowledge,
  createProject,
  deleteProject,
  exportKnowledge,
  knowledgeStatus,
  listProjects,
  promoteKnowledge,
  queryKnowledge,
  readAnalysis,
  removeDocument,
  renameProject,
  updateDocument,
} from '../../common/knowledge'
import { Refusal } from '../api/refusal'
import { addRoute, type Backend, type Caller, type Handler } from '../api/route'
import { knowledgeFor } from './context'
import * as documents from './documents'
import { mayChange, mayManage, type Projects } from './projects'
import { countConcepts, statusOf } from './status'

const addProjects = (backend: Backend, projects: Projects) => {
  addRoute(backend, listProjects, { open: true }, async (_, caller) => ({
    projects: await projects.list(caller),
    scope: caller.member?.orgId ? 'org' : 'user',
    canManage: mayManage(caller),
  }))
  addRoute(backend, createProject, { once: true }, async ({ name }, caller) => ({
    id: await projects.create(caller, name),
  }))
  addRoute(backend, renameProject, {}, ({ projectId, name }, caller) => projects.rename(caller, projectId, name))
  addRoute(backend, deleteProject, {}, async ({ projectId }, caller) => {
    await projects.remove(caller, projectId)
    await documents.deleteBase(backend.store, `project:${projectId}`)
  })
}

export const addKnowledgeRoutes = (backend: Backend, projects: Projects) => {
  const { store } = backend
  addProjects(backend, projects)

  const demandChange = (caller: Caller, base: documents.BaseOwner, document: { addedBy: string }) => {
    if (mayChange(caller, base)(document)) return
    throw new Refusal(403, 'Só quem adicionou este documento ou um administrador da organização pode mudá-lo.')
  }

  const gone = () => new Refusal(404, 'Este documento não está mais na base.')

  addRoute(backend, knowledgeStatus, { open: true }, async (base, caller) => {
    const owner = await projects.requestedBase(caller, base)
    return statusOf(store, owner, mayChange(caller, owner))
  })

  addRoute(backend, clearKnowledge, {}, async (base, caller) =>
    documents.deleteBase(store, await projects.requestedBase(caller, base, true)),
  )

  addRoute(backend, clearThreadKnowledge, {}, async (_, { uid }) => {
    for (const base of await documents.threadBases(store, uid)) await documents.deleteBase(store, base)
  })

  addRoute(backend, readAnalysis, {}, async ({ docKey, ...base }, caller) => {
    const document = await documents.readDocument(store, await projects.requestedBase(caller, base), docKey)
    if (!document) throw gone()
    const { md, resumo } = document
    return { md, resumo }
  })

  addRoute(backend, removeDocument, {}, async ({ docKey, ...base }, caller) => {
    const owner = await projects.requestedBase(caller, base)
    const document = await documents.findDocument(store, owner, docKey)
    if (!document) return
    demandChange(caller, owner, document)
    await documents.removeDocument(store, owner, docKey)
  })

  const update: Handler<typeof updateDocument> = async (input, caller, context) => {
    const { docKey, md, from, ...base } = input
    const owner = await projects.requestedBase(caller, base)
    const document = await documents.readDocument(store, owner, docKey)
    if (!document) throw gone()
    demandChange(caller, owner, document)
    const now = { md: document.md }
    if (!isBasedOn(from, now)) return { now }
    // Saving takes a while. If the document was changed or removed meanwhile, the update starts again.
    const outcome = await documents.reviseDocument(store, owner, document, md)
    return outcome === 'new' ? {} : update(input, caller, context)
  }
  addRoute(backend, updateDocument, { limit: 1024 * 1024 }, update)

  const copy = (caller: Caller, from: documents.BaseOwner, to: documents.BaseOwner, keys?: string[]) =>
    documents.copyDocuments(store, from, to, { keys, by: caller.uid, mayChange: mayChange(caller, to) })

  /** The most bytes of a request that names documents. */
  const limit = 2 * 1024 * 1024

  addRoute(backend, promoteKnowledge, { limit }, async ({ projectId, threadId, docKeys }, caller) => {
    const to = await projects.baseOf(caller, projectId)
    const { docs } = await copy(caller, `thread:${caller.uid}:${threadId}`, to, docKeys)
    return {
      nodes: await countConcepts(store, to),
      ...(!docs && { aviso: 'A base do projeto já tinha tudo o que esta thread sabe.' }),
    }
  })

  addRoute(backend, exportKnowledge, { limit }, async (request, caller) => {
    const { fromScope, fromThreadId, fromProjectId, toProjectId, docKeys } = request
    const from =
      fromScope === 'project'
        ? await projects.baseOf(caller, fromProjectId ?? '')
        : (`thread:${caller.uid}:${fromThreadId}` as const)
    const to = await projects.baseOf(caller, toProjectId)
    return copy(caller, from, to, docKeys)
  })

  addRoute(backend, copyThreadKnowledge, {}, async ({ fromThreadId, toThreadId }, caller) => {
    const threadBase = (id: number) => `thread:${caller.uid}:${id}` as const
    const { nodes, edges } = await copy(caller, threadBase(fromThreadId), threadBase(toThreadId))
    return { nodes, edges }
  })

  addRoute(backend, queryKnowledge, { limit: 4 * 1024 * 1024 }, async ({ query, ...base }, caller) => {
    const { text } = await knowledgeFor(store, [await projects.requestedBase(caller, base)], [query])
    return { texto: text }
  })
}
