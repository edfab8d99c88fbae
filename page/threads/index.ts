import { addAccountHooks } from '../account/lifecycle'
import { askConfirmation } from '../kernel/dialog'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { restoreCards, storeCardsNow, storeCardsWhenIdle } from './cards'
import { areThreadsLoaded, onWritten } from './device'
import { DRAFTS_KEY, refreshedPromptText, restoreDrafts } from './drafts'
import { deleteLeftovers } from './leftovers'
import { loadData, loadFoldersAndSettings, unreadableText, withSharedRun } from './load'
import { deactivateThread, resumeOpenChat, saveDraft } from './open'
import { isVault } from './thread'
import { recoverUnsavedThreads, storeUnsavedThreads } from './unsaved-threads'

/** The person chose to go on without the threads that this device can't read, so they aren't asked again. */
let hasSkippedLoading = false

/** Loads the account's threads. If that fails, the person can try again, or go on without them. */
const load = withSharedRun(async () => {
  const user = state.currentUser
  // Without its draft, a thread may seem unused, and would be removed.
  await restoreDrafts()
  while (!areThreadsLoaded() && !(await loadData()) && !hasSkippedLoading) {
    if (state.currentUser !== user) return
    const again = await askConfirmation(unreadableText(), t('Tentar novamente'))
    // Signing out closes the dialog.
    if (state.currentUser !== user) return
    hasSkippedLoading = !again
  }
  state.cards = []
  storeCardsWhenIdle()
  // What belonged to a thread that was deleted before all were loaded is still there.
  if (areThreadsLoaded()) void recoverUnsavedThreads().then(deleteLeftovers)
})

/** Shows the cards at once, while the threads are being loaded. */
const restoreThreads = async () => {
  await restoreDrafts()
  const [hasCards] = await Promise.all([restoreCards(), loadFoldersAndSettings()])
  const loaded = load()
  if (hasCards) return true
  // This device has no cards of the account yet.
  await loaded
  return state.threads.length > 0
}

addAccountHooks({
  name: 'threads',
  order: 20,
  restore: restoreThreads,
  begin: load,
  end() {
    hasSkippedLoading = false
    deactivateThread()
    // The stored cards may still have the titles of threads that were just deleted.
    storeCardsNow()
  },
})

// Runs after the chat, which reopens a thread after a reload.
addAccountHooks({ name: 'start', order: 51, restore: resumeOpenChat, begin: resumeOpenChat })

addEventListener('storage', ({ key }) => {
  if (key !== DRAFTS_KEY) return
  state.promptText = refreshedPromptText(state.activeThreadId, state.promptText)
  redraw()
})

onWritten(storeCardsWhenIdle)

let hasAskedToPersist = false

/** Private threads exist only here, and a browser that runs out of space deletes what it wasn't asked to keep. */
onWritten(() => {
  if (hasAskedToPersist || !state.threads.some(isVault)) return
  hasAskedToPersist = true
  void navigator.storage?.persist()
})

const storeDraftAndCards = () => {
  saveDraft()
  storeCardsNow()
}
addEventListener('pagehide', storeDraftAndCards)
addEventListener('pagehide', storeUnsavedThreads)
addEventListener('visibilitychange', () => document.hidden && storeDraftAndCards())
// A title or description is saved when its field loses focus, which a closing page doesn't cause in time.
addEventListener('beforeunload', () => (document.activeElement as HTMLElement | null)?.blur())
