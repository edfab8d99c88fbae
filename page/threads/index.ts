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

/** Somebody goes on without what the device doesn't give them: they are asked once. */
let goesWithout = false

/** Reads the account's threads, until the device gives them or the person goes on without. */
const load = oncePerSignIn(async () => {
  const user = state.currentUser
  // Without its draft, a thread may look unused.
  await recallDrafts()
  while (!ready() && !(await loadData()) && !goesWithout) {
    if (state.currentUser !== user) return
    const again = await sure(unreadable(), t('Tentar novamente'))
    // A logout closes the question.
    if (state.currentUser !== user) return
    goesWithout = !again
  }
  state.cards = []
  keepCardsLater()
  if (ready()) void takeLastWords()
})

/** The cards stand there at once; the threads come behind them. */
const recall = async () => {
  await recallDrafts()
  const [shown] = await Promise.all([recallCards(), loadDocuments()])
  const loaded = load()
  if (shown) return true
  // They were never listed here, or not by this version.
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

// After a thread that a reload comes back to.
onAccount({ name: 'start', order: 51, recall: resumeOpenChat, begin: resumeOpenChat })

addEventListener('storage', ({ key }) => {
  if (key !== DRAFTS) return
  state.promptText = followDraft(state.activeThreadId, state.promptText)
  redraw()
})

onWritten(keepCardsLater)

let isAsked = false

/** Private threads are nowhere else, and a browser that runs out of room clears what it wasn't asked to keep. */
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
// A title or description that is being edited is stored when its field is left: a reload leaves it, while there is time.
addEventListener('beforeunload', () => (document.activeElement as HTMLElement | null)?.blur())
