import { onAccount } from '../account/lifetime'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { showScreen } from '../kernel/screen'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { fileStorage } from '../kernel/storage'
import { hasDraft } from '../threads/drafts'
import { filesOnlyIn } from '../threads/files'
import { applyThreadKind } from '../threads/kind'
import { activate, deactivate, moveDraft } from '../threads/open'
import { onNewsOf } from '../threads/store'
import type { Thread } from '../threads/thread'
import './account'

const twinOf = (thread: Thread) =>
  state.threads.find(one => one !== thread && one.syncId && one.syncId === thread.syncId)

/** How long one window's drafts and threads take to be known in the others, in ms, with time to spare. */
const HEARD = 500

/**
 * What else was left of a deleted thread. All windows hear of the deletion at once: the one that shows the thread goes first,
 * and of the others only one finds a draft.
 */
const clearUp = async (thread: Thread) => {
  const user = state.currentUser
  const heard = () => new Promise(done => setTimeout(done, HEARD))
  const work = async () => {
    if (state.currentUser !== user) return
    if (hasDraft(thread.id)) {
      moveDraft(thread, twinOf(thread))
      redraw()
      await heard()
    }
    if (state.currentUser !== user) return
    for (const key of filesOnlyIn(thread, state.threads)) void fileStorage.delete(key)
  }
  await heard()
  // Browsers leave locks out of pages that came over plain http.
  await (navigator.locks ? navigator.locks.request('velmora-clear-up', work) : work())
}

onNewsOf((thread, gone) => {
  const open = thread.id === state.activeThreadId
  redraw()
  if (!gone) return open ? applyThreadKind() : undefined
  const twin = twinOf(thread)
  const heir = open ? moveDraft(thread, twin) : undefined
  if (open && heir) activate(heir)
  else if (open) {
    deactivate()
    showScreen('grid')
  }
  if (open && !twin) {
    const text = heir
      ? 'A thread "{titulo}" foi excluída em outro aparelho ou janela. O que você ainda não enviou ficou aqui.'
      : 'A thread "{titulo}" foi excluída em outro aparelho ou janela.'
    coopToast(t(text, { titulo: thread.title }))
  }
  void clearUp(thread)
})

/** How long the page waits for what is new in the cloud, in ms. The rest arrives while people work. */
const PATIENCE = 8000

onAccount({
  name: 'sync',
  order: 30,
  begin: () => Promise.race([services.sync?.syncInit(), new Promise(done => setTimeout(done, PATIENCE))]),
  end: () => services.sync?.syncStop(),
})
