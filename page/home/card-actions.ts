import { abortAIStream } from '../chat/turn'
import { sure } from '../kernel/dialog'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { fileStorage } from '../kernel/storage'
import { acharParDe, acharThreadPorCodigo } from '../threads/branch'
import { listedThreads } from '../threads/cards'
import { threadCode } from '../threads/code'
import { filesOnlyIn } from '../threads/files'
import { allRead, bringThread } from '../threads/load'
import { addLog } from '../threads/log'
import { deactivate } from '../threads/open'
import { dropThread, saveThread } from '../threads/store'
import { type Thread, threadById } from '../threads/thread'
import { recountNow } from './grid-recount'

/** Does something to a thread and keeps it. One that is still to be read comes first. */
export const changeThread = (id: number, edit: (thread: Thread) => void) => {
  const thread = threadById(id)
  if (!thread) return void bringThread(id).then(found => found && changeThread(id, edit))
  edit(thread)
  void saveThread(thread)
  recountNow()
  redraw()
}

export const updateThread = (id: number, field: 'title' | 'desc', text: string) =>
  changeThread(id, thread => {
    thread[field] = text
  })

export const toggleFav = (id: number) =>
  changeThread(id, thread => {
    thread.fav = !thread.fav
  })

/** An origin and its private branch rise and fall together. */
export const togglePin = (id: number) =>
  changeThread(id, thread => {
    thread.pinned = !thread.pinned
    const alike = () => {
      const other = acharParDe(thread)
      if (!other || !!other.pinned === !!thread.pinned) return
      other.pinned = thread.pinned
      void saveThread(other)
      redraw()
    }
    if (state.cards.length) void allRead().then(alike)
    else alike()
  })

/** Files a thread under a folder; without an id it belongs to none. */
export const assignThreadToFolder = (id: number, folderId?: string | null) =>
  changeThread(id, thread => {
    thread.folder = folderId || null
  })

export const restoreThread = (id: number) =>
  changeThread(id, thread => {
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
export const removeThread = async (id: number) => {
  // Its files go with it, unless another thread shows them.
  await allRead()
  // Meanwhile the thread may have gone elsewhere.
  const thread = threadById(id)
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
  if (state.activeThreadId === id) deactivate()
  redraw()
  await Promise.all([dropped, clearUp(thread, files)])
}

/** Lets the person delete a thread. */
export const deleteThread = async (id: number) => {
  const thread = listedThreads().find(one => one.id === id)
  if (!thread) return
  const text = thread.archived
    ? 'Excluir permanentemente a thread "{titulo}"?\n\nEsta ação não pode ser desfeita. As mensagens e o histórico serão perdidos.'
    : 'Excluir permanentemente a thread "{titulo}"?\n\nEla NÃO está arquivada — você está pulando o arquivo. Esta ação não pode ser desfeita: mensagens, anexos e histórico serão perdidos.'
  if (await sure(t(text, { titulo: thread.title }), t('Excluir'), true)) await removeThread(id)
}
