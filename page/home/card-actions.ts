import { abortAIStream } from '../chat/turn'
import { sure } from '../kernel/dialog'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { fileStorage } from '../kernel/storage'
import { acharParDe, acharThreadPorCodigo } from '../threads/branch'
import { threadCode } from '../threads/code'
import { filesOnlyIn } from '../threads/files'
import { addLog } from '../threads/log'
import { dropThread, saveThread } from '../threads/store'
import { type Thread, threadById } from '../threads/thread'
import { recountNow } from './grid-recount'

const change = (id: number, edit: (thread: Thread) => void) => {
  const thread = threadById(id)
  if (!thread) return
  edit(thread)
  void saveThread(thread)
  recountNow()
  redraw()
}

export const updateThread = (id: number, field: 'title' | 'desc', text: string) =>
  change(id, thread => {
    thread[field] = text
  })

export const toggleFav = (id: number) =>
  change(id, thread => {
    thread.fav = !thread.fav
  })

/** An origin and its private branch rise and fall together. */
export const togglePin = (id: number) =>
  change(id, thread => {
    thread.pinned = !thread.pinned
    const other = acharParDe(thread)
    if (!other) return
    other.pinned = thread.pinned
    void saveThread(other)
  })

/** Files a thread under a folder; without an id it belongs to none. */
export const assignThreadToFolder = (id: number, folderId?: string | null) =>
  change(id, thread => {
    thread.folder = folderId || null
  })

export const restoreThread = (id: number) =>
  change(id, thread => {
    thread.archived = false
    addLog(thread, 'restore', 'Thread restaurada')
  })

/** What goes after the thread itself: the deletion stands even if some of it fails. */
const clearUp = async (thread: Thread, files: string[]) => {
  const left = await Promise.allSettled([
    services.sync?.removeThreadFromSync(thread),
    services.knowledge?.forgetThread(thread),
    ...files.map(key => fileStorage.delete(key)),
  ])
  for (const one of left) if (one.status === 'rejected') console.warn('[Velmora] Restou algo da thread:', one.reason)
}

/** Deletes a thread for good, here and in the cloud. Its private branch stays: that goes only when it is deleted itself. */
export const deleteThread = async (id: number) => {
  const asked = threadById(id)
  if (!asked) return
  const text = asked.archived
    ? 'Excluir permanentemente a thread "{titulo}"?\n\nEsta ação não pode ser desfeita. As mensagens e o histórico serão perdidos.'
    : 'Excluir permanentemente a thread "{titulo}"?\n\nEla NÃO está arquivada — você está pulando o arquivo. Esta ação não pode ser desfeita: mensagens, anexos e histórico serão perdidos.'
  const yes = await sure(t(text, { titulo: asked.title }), t('Excluir'), true)
  // While the question stood there, the thread may have gone elsewhere.
  const thread = yes && threadById(id)
  if (!thread) return
  const origin = acharThreadPorCodigo(thread.branchOf?.code)
  if (origin?.privateBranch?.code === threadCode(thread)) {
    delete origin.privateBranch
    void saveThread(origin)
  }
  // Nobody could read its answer, and no other thread would get one before the end of it.
  abortAIStream(thread)
  const files = filesOnlyIn(thread, state.threads)
  const dropped = dropThread(thread)
  redraw()
  await Promise.all([dropped, clearUp(thread, files)])
}
