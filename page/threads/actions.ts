import { newEvent } from '../../common/event'
import { now } from '../kernel/clock'
import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { acharParDe } from './branch'
import { listedThreads, shownCode } from './cards'
import { threadCode } from './code'
import { forgetDraft } from './drafts'
import { changeFolders, FOLDER_ICONS, type Folder, folderById, projectName } from './folder'
import { deleteFromCloud } from './leftovers'
import { loadAllThreads, loadThread } from './load'
import { joinTags } from './merge'
import { deactivateThread } from './open'
import { removeThreadFromDevice, saveThread } from './store'
import { addLog, type Thread, threadById } from './thread'

/**
 * What a person can do to a thread, for buttons, shortcuts and the concierge. Each function takes the thread's id and the new
 * state, and resolves to the thread; to undefined if there is none.
 */

const actions = newEvent<[Thread]>()

/** Calls back after one of these functions has changed a thread. */
export const onThreadAction = actions.on

const removals = newEvent<[Thread]>()

/** Calls back before a thread is deleted for good. */
export const onThreadRemoval = removals.on

/** Changes and saves a thread, after loading it if needed. */
const change = async (id: number, edit: (thread: Thread) => void): Promise<Thread | undefined> => {
  const thread = threadById(id) ?? (await loadThread(id))
  if (!thread) return undefined
  edit(thread)
  void saveThread(thread)
  actions.tell(thread)
  return thread
}

/** Sets a title that was chosen on this device, and publishes it in the thread's room, unlike titles that arrive by sync. */
export const giveTitle = (thread: Thread, title: string) => {
  thread.title = title
  services.coop?.publishTitle(thread)
}

/** Changes the title or the description. An empty title is ignored. */
export const updateThread = (id: number, field: 'title' | 'desc', text: string) =>
  change(id, thread => {
    if (field === 'desc') thread.desc = text
    else if (text.trim()) {
      thread.givenTitle = text.trim()
      giveTitle(thread, thread.givenTitle)
    }
  })

/** `known` are the tags that the person saw when choosing. What was added or removed elsewhere since then stays so. */
export const tagThread = (id: number, tags: string[], known?: string[]) =>
  change(id, thread => {
    thread.tags = joinTags(tags, known ? thread.tags : [], tag => !!known?.includes(tag))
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

/** Creates a project folder, even if there is one of the same name. */
export const createFolder = (name: string, icon = FOLDER_ICONS[0]): Folder => {
  const color = COLOURS[state.folders.length % COLOURS.length]
  let createdAt = Date.now()
  while (folderById(`f_${createdAt}`)) createdAt++
  const folder = { id: `f_${createdAt}`, name, icon, color, updatedTs: now() }
  void changeFolders(folders => (folders.some(({ id }) => id === folder.id) ? folders : [...folders, folder]))
  return folder
}

export const favouriteThread = (id: number, fav: boolean) =>
  change(id, thread => {
    thread.fav = fav
  })

/** Pins or unpins a thread together with its private branch, or with its origin. */
export const pinThread = async (id: number, pinned: boolean) => {
  const pin = (thread: Thread) => {
    thread.pinned = pinned
  }
  const thread = await change(id, pin)
  if (thread && state.cards.length) await loadAllThreads()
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
    deactivateThread()
    redraw()
  }
  return thread
}

/** Loads the origin of a private branch, if it is on this device. */
const originOf = async ({ branchOf }: Thread) => {
  const origin = branchOf && listedThreads().find(one => shownCode(one) === branchOf.code)
  return origin && loadThread(origin.id)
}

/** Deletes a thread for good, here and in the cloud. Its private branch stays. */
export const removeThread = async (id: number) => {
  // The other threads may take long to load, and the page may close before that.
  const thread = await loadThread(id)
  const origin = thread && (await originOf(thread))
  // Another device or window may have deleted the thread meanwhile.
  if (!thread || !state.threads.includes(thread)) return undefined
  if (origin?.privateBranch?.code === threadCode(thread)) {
    delete origin.privateBranch
    void saveThread(origin)
  }
  removals.tell(thread)
  forgetDraft(id)
  const deletions = [deleteFromCloud(thread), removeThreadFromDevice(thread)]
  state.cards = state.cards.filter(card => card.id !== id)
  if (state.activeThreadId === id) deactivateThread()
  redraw()
  await Promise.all(deletions)
  return thread
}
