import { addAccountHooks } from '../account/lifecycle'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { showScreen } from '../kernel/screen'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import { hasDraft } from '../threads/drafts'
import { applyThreadKind } from '../threads/kind'
import { afterDeletion, untilWindowsKnow } from '../threads/leftovers'
import { activateThread, deactivateThread, moveDraft } from '../threads/open'
import { onRemoteChange } from '../threads/store'
import type { Thread } from '../threads/thread'
import './sync'

const twinOf = (thread: Thread) =>
  state.threads.find(one => one !== thread && one.syncId && one.syncId === thread.syncId)

/** Moves a deleted thread's draft to another thread, unless another window has. The window that shows the thread goes first. */
const rescueDraft = (thread: Thread) =>
  afterDeletion(async () => {
    if (!hasDraft(thread.id)) return
    moveDraft(thread, twinOf(thread))
    redraw()
    await untilWindowsKnow()
  })

onRemoteChange((thread, isDeleted) => {
  const isOpen = thread.id === state.activeThreadId
  redraw()
  if (!isDeleted) return isOpen ? applyThreadKind() : undefined
  const twin = twinOf(thread)
  const successor = isOpen ? moveDraft(thread, twin) : undefined
  if (isOpen && successor) activateThread(successor)
  else if (isOpen) {
    deactivateThread()
    showScreen('grid')
  }
  if (isOpen && !twin) {
    const text = successor
      ? 'A thread "{titulo}" foi excluída em outro aparelho ou janela. O que você ainda não enviou ficou aqui.'
      : 'A thread "{titulo}" foi excluída em outro aparelho ou janela.'
    coopToast(t(text, { titulo: thread.title }))
  }
  void rescueDraft(thread)
})

/** How long a sign-in or sign-out waits for the cloud, in ms. The rest is synced in the background, or after the next sign-in. */
const CLOUD_TIMEOUT_MS = 8000

const waitForCloud = (work?: Promise<void>) =>
  Promise.race([work, new Promise(done => setTimeout(done, CLOUD_TIMEOUT_MS))])

addAccountHooks({
  name: 'sync',
  order: 30,
  begin: () => waitForCloud(services.sync?.syncInit()),
  async end() {
    await waitForCloud(services.sync?.sendNow())
    services.sync?.syncStop()
  },
})
