import { onAccount } from '../account/lifetime'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { showScreen } from '../kernel/screen'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { fileStorage } from '../kernel/storage'
import { keepDraft } from '../threads/drafts'
import { filesOnlyIn } from '../threads/files'
import { applyThreadKind } from '../threads/kind'
import { activate, deactivate } from '../threads/open'
import { onNewsOf } from '../threads/store'
import './account'

onNewsOf((thread, gone) => {
  const open = thread.id === state.activeThreadId
  redraw()
  if (!gone) return open ? applyThreadKind() : undefined
  const twin = state.threads.find(one => one !== thread && one.syncId && one.syncId === thread.syncId)
  if (open && twin) activate(twin)
  else if (open) {
    deactivate()
    showScreen('grid')
    coopToast(t('A thread "{titulo}" foi excluída em outro aparelho ou janela.', { titulo: thread.title }))
  }
  keepDraft(thread.id, '')
  for (const key of filesOnlyIn(thread, state.threads)) void fileStorage.delete(key)
})

/** How long the page waits for what is new in the cloud, in ms. The rest arrives while people work. */
const PATIENCE = 8000

onAccount({
  name: 'sync',
  order: 30,
  begin: () => Promise.race([services.sync?.syncInit(), new Promise(done => setTimeout(done, PATIENCE))]),
  end: () => services.sync?.syncStop(),
})
