import { sure } from '../kernel/dialog'
import { t } from '../kernel/language'
import { removeThread } from '../threads/actions'
import { listedThreads } from '../threads/cards'

/** Lets the person delete a thread. */
export const deleteThread = async (id: number) => {
  const thread = listedThreads().find(one => one.id === id)
  if (!thread) return
  const text = thread.archived
    ? 'Excluir permanentemente a thread "{titulo}"?\n\nEsta ação não pode ser desfeita. As mensagens e o histórico serão perdidos.'
    : 'Excluir permanentemente a thread "{titulo}"?\n\nEla NÃO está arquivada — você está pulando o arquivo. Esta ação não pode ser desfeita: mensagens, anexos e histórico serão perdidos.'
  if (await sure(t(text, { titulo: thread.title }), t('Excluir'), true)) await removeThread(id)
}
