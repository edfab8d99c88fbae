import { type KnowledgeProject, listProjects } from '../../common/knowledge'
import { callService } from '../account/call-service'
import { option } from '../kernel/fields'
import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { accountState, state } from '../kernel/state'
import { saveThread } from '../threads/store'
import { activeThread, type Thread } from '../threads/thread'

declare module '../kernel/state' {
  interface State {
    /** The projects whose bases this person's threads can use, as last loaded. */
    kbProjects: KnowledgeProject[]
    /** Whether new projects are the organisation's or the person's own; empty until that is known. */
    kbScope: 'org' | 'user' | ''
    kbCanManage: boolean
    /** Why the projects couldn't be loaded. */
    kbFailure: string
  }
}
accountState(() => ({ kbProjects: [], kbScope: '', kbCanManage: false, kbFailure: '' }))

export const projectById = (id?: string | null) => state.kbProjects.find(project => project.id === id)

/** The projects as options of a `select`. */
export const projectOptions = (selected?: string | null) =>
  state.kbProjects.map(({ id, name }) => option(selected, id, name))

/** The project whose base a thread's answers use. Null if not everybody who reads the answers may read the base. */
export const kbActiveProjectId = (thread: Thread) => {
  const { projectId = null } = thread
  const isOpen =
    !services.coop?.isReadByOthers(thread) ||
    (services.coop.readersOf(thread) === 'company' && projectById(projectId)?.isOwn === false)
  return isOpen ? projectId : null
}

/** Loads the projects again, and unlinks the open thread from one that was deleted. */
export const loadProjects = async () => {
  const { currentUser: user } = state
  try {
    const { projects, scope, canManage } = await callService(listProjects, {})
    if (state.currentUser !== user) return
    // A proxy may have answered in the service's place.
    if (!Array.isArray(projects)) throw new Error('/projects/list')
    Object.assign(state, { kbProjects: projects, kbScope: scope, kbCanManage: canManage, kbFailure: '' })
    const thread = activeThread()
    if (thread?.projectId && !projectById(thread.projectId)) linkProject(null)
  } catch (error) {
    if (state.currentUser === user) state.kbFailure = (error as Error).message
  }
  redraw()
}

/** Has the open thread use a project's base, or with null only its own. */
export const linkProject = (id: string | null) => {
  const thread = activeThread()
  if (!thread) return
  thread.projectId = id
  void saveThread(thread)
}
