import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { state } from '../kernel/state'
import { fileStorage } from '../kernel/storage'
import { filesOnlyIn } from '../threads/card-files'
import { keepDraft } from '../threads/drafts'
import { applyThreadKind } from '../threads/kind'
import { continueThread, switchView } from '../threads/open'
import { onNewsOf } from '../threads/store'
import './account'

onNewsOf((thread, gone) => {
  const open = thread.id === state.activeThreadId
  redraw()
  if (!gone) return open ? applyThreadKind() : undefined
  const twin = state.threads.find(one => one !== thread && one.syncId && one.syncId === thread.syncId)
  if (open && twin) continueThread(twin.id)
  else if (open) {
    switchView('grid')
    coopToast(t('A thread "{titulo}" foi excluída em outro aparelho ou janela.', { titulo: thread.title }))
  }
  keepDraft(thread.id, '')
  for (const key of filesOnlyIn(thread, state.threads)) void fileStorage.delete(key)
})
