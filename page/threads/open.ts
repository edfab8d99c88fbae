import { now } from '../kernel/clock'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { keepTyped, takeDraft } from './drafts'
import { folderById, folderDisplayName } from './folder'
import { applyThreadKind } from './kind'
import { newMessage } from './message'
import { addThread, dropThread, storeThread } from './store'
import { dateText, greeting, newId, type Thread, threadById, wholeThread } from './thread'
import { isVirginThread } from './virgin'

/** The thread that this tab shows: a reload comes back to it, and another tab has its own. */
const RESUME = 'vx_resume_thread'

const remember = (id: number | null) => {
  try {
    if (id == null) sessionStorage.removeItem(RESUME)
    else sessionStorage.setItem(RESUME, String(id))
  } catch {
    // Then a reload shows the grid.
  }
}

const followers: ((thread: Thread | null) => void)[] = []

/** Calls back whenever another thread was opened, and with null when the person went back to the grid. */
export const onThreadChange = (follow: (thread: Thread | null) => void) => void followers.push(follow)

/** The person as they are now, frozen into a thread so that its answers keep their tone. */
export const snapshotUserContext = (): Thread['userContext'] =>
  state.currentUser && { name: state.currentUser.name ?? '', context: state.currentUser.context?.trim() ?? '' }

/** A thread as all begin. It belongs to the account once `addThread` took it. */
export const makeThread = (fields: Partial<Thread> = {}): Thread => {
  const id = newId()
  return wholeThread({
    id,
    bornId: id,
    title: t('Nova Thread'),
    rating: 0,
    fav: false,
    pinned: false,
    archived: false,
    updatedAt: dateText(),
    updatedTs: now(),
    lastDownloaded: null,
    projectId: null,
    userContext: snapshotUserContext(),
    ...fields,
  })
}

/**
 * Takes away the threads that were made and left unused. Only from this device: another one may hold a draft for its
 * copy.
 */
export const discardVirginThreads = (exceptId?: number) => {
  for (const thread of state.threads) {
    if (thread.id !== exceptId && isVirginThread(thread)) void dropThread(thread)
  }
}

/** Keeps what was typed and not sent with the thread that it was typed in. */
export const leave = () => {
  if (threadById(state.activeThreadId)) keepTyped(state.activeThreadId!, state.promptText)
}
addEventListener('pagehide', leave)
addEventListener('visibilitychange', () => document.hidden && leave())
// A title or description that is being edited is stored when its field is left: a reload leaves it, while there is time.
addEventListener('beforeunload', () => (document.activeElement as HTMLElement | null)?.blur())

const enter = (thread: Thread) => {
  leave()
  state.activeThreadId = thread.id
  state.currentChatMessages = thread.messages
  state.currentThreadAttachments = thread.attachments
  state.promptText = takeDraft(thread.id)
  discardVirginThreads(thread.id)
  applyThreadKind()
  switchView('chat')
  for (const follow of followers) follow(thread)
}

/** Goes between the grid and the open thread. `continueThread` and `openNewThread` are the ways into one. */
export const switchView = (view: 'grid' | 'chat') => {
  const left = view === 'grid' && state.activeThreadId != null
  remember(view === 'chat' ? state.activeThreadId : null)
  if (left) {
    leave()
    state.promptText = ''
    discardVirginThreads()
    state.activeThreadId = null
    state.currentChatMessages = []
    state.currentThreadAttachments = []
  }
  state.view = view
  redraw()
  if (left) for (const follow of followers) follow(null)
  if (view === 'chat') services.coop?.onEnterChat()
  else services.coop?.onLeaveChat()
}

/** Makes a thread in this folder, or in the one that the grid shows, and opens it. */
export const openNewThread = (folderId?: string | null) => {
  const id = folderId ?? state.currentFolder ?? null
  const folder = folderById(id)
  const thread = makeThread({
    title: folder ? `${t('Nova Thread')} — ${folderDisplayName(folder)}` : t('Nova Thread'),
    folder: id,
    messages: [newMessage({ role: 'ai', greeting: true, content: greeting() })],
  })
  addThread(thread)
  void storeThread(thread)
  enter(thread)
  return thread
}

/** Opens a thread of this device. An id that nobody has opens nothing. */
export const continueThread = (id: number) => {
  const thread = threadById(id)
  if (!thread) return
  if (!thread.messages.length) {
    // The same identity on every device, so that two of them don't end up with two greetings.
    thread.messages.push({
      mid: 'greeting',
      role: 'ai',
      greeting: true,
      content: t('Oi! 👋 Sou o Velmora. Em que posso te ajudar agora?'),
    })
  }
  enter(thread)
}

/** Opens the thread that was open before a reload. */
export const reopen = (id: number) => {
  if (!threadById(id)?.archived) continueThread(id)
}
