import { onAccount } from '../account/lifetime'
import { sure } from '../kernel/dialog'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { keepCardsLater, keepCardsNow, recallCards } from './cards'
import { onWritten, ready } from './device'
import { DRAFTS, followDraft, recallDrafts } from './drafts'
import { keepLastWords, takeLastWords } from './last-words'
import { loadData, loadDocuments, oncePerSignIn, unreadable } from './load'
import { deactivate, keepPrompt, resumeOpenChat } from './open'
import { isVault } from './thread'

/** The person chose to go on without the threads that this device can't read, so they aren't asked again. */
let goesWithout = false

/** Loads the account's threads. If that fails, the person can try again, or go on without them. */
const load = oncePerSignIn(async () => {
  const user = state.currentUser
  // Without its draft, a thread may seem unused, and would be removed.
  await recallDrafts()
  while (!ready() && !(await loadData()) && !goesWithout) {
    if (state.currentUser !== user) return
    const again = await sure(unreadable(), t('Tentar novamente'))
    // Signing out closes the dialog.
    if (state.currentUser !== user) return
    goesWithout = !again
  }
  state.cards = []
  keepCardsLater()
  if (ready()) void takeLastWords()
})

/** Shows the cards at once, while the threads are being loaded. */
const recall = async () => {
  await recallDrafts()
  const [shown] = await Promise.all([recallCards(), loadDocuments()])
  const loaded = load()
  if (shown) return true
  // This device has no cards of the account yet.
  await loaded
  return state.threads.length > 0
}

onAccount({
  name: 'threads',
  order: 20,
  recall,
  begin: load,
  end() {
    goesWithout = false
    deactivate()
  },
})

// Runs after the chat, which reopens a thread after a reload.
onAccount({ name: 'start', order: 51, recall: resumeOpenChat, begin: resumeOpenChat })

addEventListener('storage', ({ key }) => {
  if (key !== DRAFTS) return
  state.promptText = followDraft(state.activeThreadId, state.promptText)
  redraw()
})

onWritten(keepCardsLater)

let isAsked = false

/** Private threads exist only here, and a browser that runs out of space deletes what it wasn't asked to keep. */
onWritten(() => {
  if (isAsked || !state.threads.some(isVault)) return
  isAsked = true
  void navigator.storage?.persist()
})

const keepAll = () => {
  keepPrompt()
  keepCardsNow()
}
addEventListener('pagehide', keepAll)
addEventListener('pagehide', keepLastWords)
addEventListener('visibilitychange', () => document.hidden && keepAll())
// A title or description is saved when its field loses focus, which a closing page doesn't cause in time.
addEventListener('beforeunload', () => (document.activeElement as HTMLElement | null)?.blur())
