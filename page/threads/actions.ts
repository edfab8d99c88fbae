import { newNotice } from '../../common/notice'
import { now } from '../kernel/clock'
import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { acharParDe, acharThreadPorCodigo } from './branch'
import { threadCode } from './code'
import { forgetDraft } from './drafts'
import { changeFolders, FOLDER_ICONS, type Folder, folderById, projectName } from './folder'
import { allRead, bringThread } from './load'
import { deactivate } from './open'
import { takeFromCloud } from './remains'
import { dropThread, saveThread } from './store'
import { addLog, type Thread, threadById } from './thread'

/**
 * What people do to a thread, for whoever carries it out: a button, a shortcut, an assistant. Each function names the thread
 * by its id, sets what is to be, and answers the thread; undefined when nobody has it.
 */

const actions = newNotice<[Thread]>()

/** Calls back when somebody has done something to a thread. */
export const onAction = actions.on

const removals = newNotice<[Thread]>()

/** Calls back before a thread goes for good. */
export const onRemoval = removals.on

/** One that is on the device is changed at once; another is read first. */
const change = async (id: number, edit: (thread: Thread) => void): Promise<Thread | undefined> => {
  const thread = threadById(id) ?? (await bringThread(id))
  if (!thread) return undefined
  edit(thread)
  void saveThread(thread)
  actions.tell(thread)
  return thread
}

/** Names a thread by what is known here: a room that runs on it hears of that, and of no name that comes from elsewhere. */
export const giveTitle = (thread: Thread, title: string) => {
  thread.title = title
  services.coop?.tellTitle(thread)
}

/** Renames or describes a thread. An empty title is no name, so the last one stays. */
export const updateThread = (id: number, field: 'title' | 'desc', text: string) =>
  change(id, thread => {
    if (field === 'desc') thread.desc = text
    else if (text.trim()) {
      thread.givenTitle = text.trim()
      giveTitle(thread, thread.givenTitle)
    }
  })

/** `known` are the tags that were seen when it was decided: those that came meanwhile stay. */
export const tagThread = (id: number, tags: string[], known?: string[]) =>
  change(id, thread => {
    const newer = known ? thread.tags.filter(tag => !known.includes(tag) && !tags.includes(tag)) : []
    thread.tags = [...new Set([...tags, ...newer])]
  })

/** Files a thread under a project folder, or under none. */
export const assignThreadToFolder = (id: number, folderId?: string | null) =>
  change(id, thread => {
    const folder = folderById(folderId)
    if ((thread.folder ?? null) === (folder?.id ?? null)) return
    thread.folder = folder?.id ?? null
    addLog(thread, 'meta', 'Movida para o projeto: {nome}', {
      nome: projectName(folder),
    })
  })

const COLOURS = ['#7c6ff7', '#3a9b8e', '#c79a3a', '#4a7ab0', '#c17a3a', '#d6688a', '#5fa85f']

/** Makes a project folder, also where there is one of that name. */
export const createFolder = (name: string, icon = FOLDER_ICONS[0]): Folder => {
  const color = COLOURS[state.folders.length % COLOURS.length]
  let made = Date.now()
  while (folderById(`f_${made}`)) made++
  const folder = { id: `f_${made}`, name, icon, color, updatedTs: now() }
  void changeFolders(folders => (folders.some(({ id }) => id === folder.id) ? folders : [...folders, folder]))
  return folder
}

export const favourThread = (id: number, fav: boolean) =>
  change(id, thread => {
    thread.fav = fav
  })

/** An origin and its private branch rise and fall together. */
export const pinThread = async (id: number, pinned: boolean) => {
  const pin = (thread: Thread) => {
    thread.pinned = pinned
  }
  const thread = await change(id, pin)
  if (thread && state.cards.length) await allRead()
  const other = thread && acharParDe(thread)
  if (other && !!other.pinned !== pinned) await change(other.id, pin)
  return thread
}

/** Takes a thread out of the grid, or back into it. */
export const archiveThread = async (id: number, archived: boolean) => {
  const thread = await change(id, thread => {
    if (!!thread.archived === archived) return
    thread.archived = archived
    if (archived) addLog(thread, 'archive', 'Thread arquivada')
    else addLog(thread, 'restore', 'Thread restaurada')
  })
  if (archived && thread && state.activeThreadId === thread.id) {
    deactivate()
    redraw()
  }
  return thread
}

/** Deletes a thread for good, here and in the cloud. Its private branch stays: that goes only when it is deleted itself. */
export const removeThread = async (id: number) => {
  // It may be a private branch, whose origin knows of it.
  await allRead()
  // Meanwhile the thread may have gone elsewhere.
  const thread = threadById(id)
  if (!thread) return undefined
  const origin = acharThreadPorCodigo(thread.branchOf?.code)
  if (origin?.privateBranch?.code === threadCode(thread)) {
    delete origin.privateBranch
    void saveThread(origin)
  }
  removals.tell(thread)
  forgetDraft(id)
  const gone = [takeFromCloud(thread), dropThread(thread)]
  if (state.activeThreadId === id) deactivate()
  redraw()
  await Promise.all(gone)
  return thread
}
