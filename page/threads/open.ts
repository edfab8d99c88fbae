import { newNotice } from '../../common/notice'
import { now } from '../kernel/clock'
import { t } from '../kernel/language'
import { coopToast, leaveToast } from '../kernel/notice'
import { showScreen } from '../kernel/screen'
import { accountState, state } from '../kernel/state'
import { cloudProviderId, getCurrentProvider } from '../models/providers'
import { changeDraft, draftOf, forgetDraft, hasDraft, isShownHere, keepTyped, takeDraft } from './drafts'
import { folderById, folderDisplayName } from './folder'
import { applyThreadKind, nowPrivate } from './kind'
import { bringThread } from './load'
import { newMessage } from './message'
import { addThread, dropThread, storeThread } from './store'
import { dateText, greeting, isVault, newId, type Thread, threadById, wholeThread } from './thread'
import { isVirginThread } from './virgin'

declare module '../kernel/state' {
  interface State {
    /** The thread that was begun from a prompt alone. The start screen goes on showing it. */
    openChat: Thread | null
  }
}
accountState(() => ({ openChat: null }))

declare module './drafts' {
  interface Draft {
    /** Of the start screen: the thread that files have begun there, whose own draft goes on. */
    begun?: number
  }
}

const changes = newNotice<[Thread | null]>()

/** Calls back whenever another thread was opened, and with null when none is open any more. */
export const onThreadChange = changes.on

onThreadChange(leaveToast)

/** The person as they are now, frozen into a thread so that its answers keep their tone. */
const snapshotUserContext = (): Thread['userContext'] =>
  state.currentUser && { name: state.currentUser.name ?? '', context: state.currentUser.context?.trim() ?? '' }

/** A thread as all begin. It belongs to the account once `addThread` took it. */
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

/**
 * Takes away the threads that were made and left unused. Only from this device: another one may hold a draft for its
 * copy.
 */
const discardVirginThreads = (exceptId?: number) => {
  for (const thread of state.threads) {
    if (thread.id !== exceptId && isVirginThread(thread)) void dropThread(thread)
  }
}

/** Keeps what was typed and not sent with the thread that it was typed in, or for the start screen. */
export const keepPrompt = () => {
  const { currentUser, activeThreadId: id, promptText } = state
  if (currentUser && (id == null || threadById(id))) keepTyped(id, promptText)
}

let resting: ReturnType<typeof setTimeout> | undefined

/** The same a moment after the last key: a window may end without a word. */
export const keepPromptSoon = () => {
  clearTimeout(resting)
  resting = setTimeout(keepPrompt, 300)
}

/** Makes this the open thread: from now on, what is typed and chosen belongs to it. It shows on whatever screen is up. */
export const activate = (thread: Thread) => {
  keepPrompt()
  state.activeThreadId = thread.id
  state.currentChatMessages = thread.messages
  state.currentThreadAttachments = thread.attachments
  state.promptText = takeDraft(thread.id)
  discardVirginThreads(thread.id)
  applyThreadKind()
  changes.tell(thread)
}

/** Closes the open thread. */
export const deactivate = () => {
  keepPrompt()
  if (state.activeThreadId == null) return
  state.promptText = takeDraft(null)
  discardVirginThreads()
  state.activeThreadId = null
  state.currentChatMessages = []
  state.currentThreadAttachments = []
  // The next prompt begins a thread of its own, and owes nothing to the mode or the server of this one.
  applyThreadKind()
  changes.tell(null)
}

const firstMessage = () => newMessage({ role: 'ai', greeting: true, content: greeting() })

const begin = (fields: Partial<Thread>) => {
  const thread = makeThread({ ...fields, messages: [firstMessage()] })
  addThread(thread)
  void storeThread(thread)
  activate(thread)
  return thread
}

/** Makes a thread in this folder, or in the one that the grid shows, and opens it. */
export const openNewThread = (folderId?: string | null) => {
  const folder = folderById(folderId ?? state.currentFolder)
  const title = folder ? `${t('Nova Thread')} — ${folderDisplayName(folder)}` : t('Nova Thread')
  const thread = begin({ title, folder: folder?.id ?? null })
  showScreen('chat')
  return thread
}

/**
 * Makes the thread of a prompt that was written while none is open, as everything is chosen for it. It is a Synced one, unless
 * the person took their own server where they could have had the cloud. The screen stays. Where files begin it, its first
 * prompt makes it a Synced one: until then they stay here.
 */
export const beginOpenChat = (begunBy: 'prompt' | 'files' = 'prompt') => {
  const { promptText, currentMode: mode, trackerEnabled: tracker } = state
  const { imageAspectRatio: imageRatio, imageResolution: imageRes } = state
  const isPrivate = getCurrentProvider()?.provider === 'local' && !!cloudProviderId()
  const kind = isPrivate ? 'cofre' : begunBy === 'prompt' ? 'sync' : undefined
  const folder = folderById(state.currentFolder)?.id ?? null
  state.openChat = begin({ kind, folder, mode, tracker, imageRatio, imageRes })
  if (isPrivate) coopToast(nowPrivate(), undefined, state.openChat)
  state.promptText = promptText
  keepPrompt()
  changeDraft(null, { text: '', begun: begunBy === 'files' ? state.openChat.id : undefined })
  return state.openChat
}

/** Shows on the start screen what was written there before the page closed. */
export const resumeOpenChat = async () => {
  if (isShownHere(null)) return
  const user = state.currentUser
  const { begun } = draftOf(null)
  const thread = begun && hasDraft(begun) ? await bringThread(begun) : undefined
  if (state.currentUser !== user || state.activeThreadId != null || state.promptText) return
  if (thread && !thread.messages.some(({ role }) => role === 'user')) {
    state.openChat = thread
    activate(thread)
  } else state.promptText = takeDraft(null)
}

/**
 * What was written for a thread that was deleted elsewhere, and not sent, goes on in its twin, or else in a new thread of its
 * kind with the same files. Answers the one that takes its place, if any.
 */
export const moveDraft = (thread: Thread, twin?: Thread): Thread | undefined => {
  if (state.activeThreadId === thread.id) keepPrompt()
  if (!hasDraft(thread.id)) return twin
  const draft = draftOf(thread.id)
  const { title, givenTitle, folder, mode } = thread
  const heir =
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
  if (!hasDraft(heir.id)) changeDraft(heir.id, draft)
  forgetDraft(thread.id)
  if (twin) return twin
  addThread(heir)
  void storeThread(heir)
  return heir
}

/** Opens a thread of this device, which may still have to be read. An id that nobody has opens nothing. */
export const continueThread = (id: number) => {
  const thread = threadById(id)
  if (!thread) return void bringThread(id).then(found => found && continueThread(id))
  if (!thread.messages.length) {
    // The same identity on every device, so that two of them don't end up with two greetings.
    thread.messages.push({
      mid: 'greeting',
      role: 'ai',
      greeting: true,
      content: t('Oi! 👋 Sou o Velmora. Em que posso te ajudar agora?'),
    })
  }
  activate(thread)
  showScreen('chat')
}
