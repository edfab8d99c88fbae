import { onAccount } from '../account/lifetime'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { showScreen } from '../kernel/screen'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { hasDraft } from '../threads/drafts'
import { applyThreadKind } from '../threads/kind'
import { activate, deactivate, moveDraft } from '../threads/open'
import { afterDeletion, heard } from '../threads/remains'
import { onNewsOf } from '../threads/store'
import type { Thread } from '../threads/thread'
import './account'

const twinOf = (thread: Thread) =>
  state.threads.find(one => one !== thread && one.syncId && one.syncId === thread.syncId)

/** Moves a deleted thread's draft to another thread, unless another window has. The window that shows the thread goes first. */
const keepDraft = (thread: Thread) =>
  afterDeletion(async () => {
    if (!hasDraft(thread.id)) return
    moveDraft(thread, twinOf(thread))
    redraw()
    await heard()
  })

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
  void keepDraft(thread)
})

/** How long a sign-in or sign-out waits for the cloud, in ms. The rest is synced in the background, or after the next sign-in. */
const PATIENCE = 8000

const patiently = (work?: Promise<void>) => Promise.race([work, new Promise(done => setTimeout(done, PATIENCE))])

onAccount({
  name: 'sync',
  order: 30,
  begin: () => patiently(services.sync?.syncInit()),
  async end() {
    await patiently(services.sync?.sendNow())
    services.sync?.syncStop()
  },
})
