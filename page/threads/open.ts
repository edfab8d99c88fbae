import { newEvent } from '../../common/event'
import { now } from '../kernel/clock'
import { t } from '../kernel/language'
import { showScreen } from '../kernel/screen'
import { accountState, state } from '../kernel/state'
import { coopToast, hideToastUnlessAbout } from '../kernel/toast'
import { cloudProviderId, getCurrentProvider } from '../models/providers'
import { changeDraft, draftOf, forgetDraft, hasDraft, isDraftShown, openDraft, saveTypedText } from './drafts'
import { folderById, folderDisplayName } from './folder'
import { applyThreadKind, privateNotice } from './kind'
import { loadThread } from './load'
import { newMessage } from './message'
import { addThread, removeThreadFromDevice, storeThread } from './store'
import { dateText, greeting, isVault, newId, type Thread, threadById, wholeThread } from './thread'
import { isVirginThread } from './virgin'

declare module '../kernel/state' {
  interface State {
    /** The thread that was begun on the start screen, which goes on showing it. */
    openChat: Thread | null
  }
}
accountState(() => ({ openChat: null }))

declare module './drafts' {
  interface Draft {
    /** Only on the start screen: the id of a thread that was begun there by adding files. The text is in that thread's draft. */
    begun?: number
  }
}

const changes = newEvent<[Thread | null]>()

/** Calls back whenever another thread was opened, and with null when the open one was closed. */
export const onActiveThreadChange = changes.on

onActiveThreadChange(hideToastUnlessAbout)

/** Name and self-description of the person. A thread keeps them as they are now, so that its answers keep their tone. */
const snapshotUserContext = (): Thread['userContext'] =>
  state.currentUser && { name: state.currentUser.name ?? '', context: state.currentUser.context?.trim() ?? '' }

/** Creates a thread. It belongs to the account only after `addThread`. */
export const makeThread = (fields: Partial<Thread> = {}): Thread => {
  const id = newId()
  const { title = t('Nova Thread') } = fields
  return wholeThread({
    id,
    bornId: id,
    title,
    givenTitle: title,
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

/** Removes unused threads, but only from this device: another one may have a draft for its copy. */
const discardVirginThreads = (exceptId?: number) => {
  for (const thread of state.threads) {
    if (thread.id !== exceptId && isVirginThread(thread)) void removeThreadFromDevice(thread)
  }
}

/** Stores the text of the prompt box as the draft of the open thread, or of the start screen. */
export const saveDraft = () => {
  const { currentUser, activeThreadId: id, promptText } = state
  if (currentUser && (id == null || threadById(id))) saveTypedText(id, promptText)
}

let draftTimer: ReturnType<typeof setTimeout> | undefined

/** Stores the prompt box's text 300 ms after the last key press, since a window may be killed without an event. */
export const saveDraftSoon = () => {
  clearTimeout(draftTimer)
  draftTimer = setTimeout(saveDraft, 300)
}

/** Makes this the open thread: what is typed and selected from now on belongs to it. The screen stays the same. */
export const activateThread = (thread: Thread) => {
  saveDraft()
  state.activeThreadId = thread.id
  state.promptText = openDraft(thread.id)
  discardVirginThreads(thread.id)
  applyThreadKind()
  changes.tell(thread)
}

/** Closes the open thread. */
export const deactivateThread = () => {
  saveDraft()
  if (state.activeThreadId == null) return
  state.promptText = openDraft(null)
  discardVirginThreads()
  state.activeThreadId = null
  // The next prompt begins a new thread, which doesn't inherit the mode or the model server of this one.
  applyThreadKind()
  changes.tell(null)
}

const firstMessage = () => newMessage({ role: 'ai', greeting: true, content: greeting() })

const beginThread = (fields: Partial<Thread>) => {
  const thread = makeThread({ ...fields, messages: [firstMessage()] })
  addThread(thread)
  void storeThread(thread)
  activateThread(thread)
  return thread
}

/** Makes a thread in this folder, or in the one that the grid shows, and opens it. */
export const openNewThread = (folderId?: string | null) => {
  const folder = folderById(folderId ?? state.currentFolder)
  const title = folder ? `${t('Nova Thread')} — ${folderDisplayName(folder)}` : t('Nova Thread')
  const thread = beginThread({ title, folder: folder?.id ?? null })
  showScreen('chat')
  return thread
}

/**
 * Creates a thread from the start screen, with what is selected there. It is Synced, or a Vault thread if the person selected
 * their own server although there are cloud models. Unless it is a Vault thread, one that begins with files has no kind before
 * its first prompt, so that the files stay on this device until then.
 */
export const beginOpenChat = (begunBy: 'prompt' | 'files' = 'prompt') => {
  const { promptText, currentMode: mode, trackerEnabled: tracker } = state
  const { imageAspectRatio: imageRatio, imageResolution: imageRes } = state
  const isPrivate = getCurrentProvider()?.provider === 'local' && !!cloudProviderId()
  const kind = isPrivate ? 'cofre' : begunBy === 'prompt' ? 'sync' : undefined
  const folder = folderById(state.currentFolder)?.id ?? null
  state.openChat = beginThread({ kind, folder, mode, tracker, imageRatio, imageRes })
  if (isPrivate) coopToast(privateNotice(), undefined, state.openChat)
  state.promptText = promptText
  saveDraft()
  changeDraft(null, { text: '', begun: begunBy === 'files' ? state.openChat.id : undefined })
  return state.openChat
}

/** Restores the draft of the start screen, or the thread that was begun there by adding files. */
export const resumeOpenChat = async () => {
  if (isDraftShown(null)) return
  const user = state.currentUser
  const { begun } = draftOf(null)
  const thread = begun && hasDraft(begun) ? await loadThread(begun) : undefined
  if (state.currentUser !== user || state.activeThreadId != null || state.promptText) return
  if (thread && !thread.messages.some(({ role }) => role === 'user')) {
    state.openChat = thread
    activateThread(thread)
  } else state.promptText = openDraft(null)
}

/**
 * Saves the draft of a thread that was deleted elsewhere. It moves to `twin`, another thread with the same `syncId`, or else to a
 * new thread, together with its files. Returns the thread that takes the place of the deleted one, if any.
 */
export const moveDraft = (thread: Thread, twin?: Thread): Thread | undefined => {
  if (state.activeThreadId === thread.id) saveDraft()
  // What was written for the chat of the thread's room has no place in a new thread.
  if (!twin && draftOf(thread.id).roomLines) changeDraft(thread.id, { roomLines: undefined })
  if (!hasDraft(thread.id)) return twin
  const draft = draftOf(thread.id)
  const { title, givenTitle, folder, mode } = thread
  const successor =
    twin ??
    makeThread({
      title,
      givenTitle,
      folder,
      mode,
      kind: isVault(thread) ? 'cofre' : undefined,
      attachments: structuredClone(thread.attachments.filter(({ fid }) => draft.files?.includes(fid!))),
      messages: [firstMessage()],
    })
  if (!hasDraft(successor.id)) changeDraft(successor.id, draft)
  forgetDraft(thread.id)
  if (twin) return twin
  addThread(successor)
  void storeThread(successor)
  return successor
}

/** Opens a thread in the chat screen, after loading it if needed. Does nothing if there is none with this id. */
export const continueThread = (id: number) => {
  const thread = threadById(id)
  if (!thread) return void loadThread(id).then(found => found && continueThread(id))
  if (!thread.messages.length) {
    // The same `mid` on every device, or the synced thread would get one greeting from each.
    thread.messages.push({
      mid: 'greeting',
      role: 'ai',
      greeting: true,
      content: t('Oi! 👋 Sou o Velmora. Em que posso te ajudar agora?'),
    })
  }
  activateThread(thread)
  showScreen('chat')
}
