import { codeOf } from '../chat/code-actions'
import { sure, tell, vxPrompt } from '../kernel/dialog'
import { t } from '../kernel/language'
import { addLog } from '../threads/log'
import { sayIn } from '../threads/say'
import { activeThread, type Thread } from '../threads/thread'
import { loadChatFolderFiles } from './folder'
import { isLinkedHere, NOT_CHOSEN } from './links'
import { notice } from './notice'
import { pathIn } from './paths'

/** Writes code from a reply into a file of the thread's folder, or anywhere else that the person allows. */
export const applyToFile = async (thread: Thread, code: string) => {
  const { folderPath } = thread
  if (!folderPath) return tell(t('Nenhuma pasta vinculada. Clique em "Pasta" no chat para selecionar.'))
  if (!window.workspace) return tell(t('Aplicar em um arquivo só é possível no programa de desktop do Velmora.'))
  if (!isLinkedHere(thread)) return tell(t('Erro ao salvar: ') + t(NOT_CHOSEN))
  const path = (await vxPrompt(t('Caminho do arquivo para salvar (relativo à pasta ou absoluto):')))?.trim()
  if (!path) return
  const question = t('Salvar alterações em "{arquivo}"? O conteúdo atual será substituído.', { arquivo: path })
  if (!(await sure(question, t('Salvar')))) return
  // The last line of a block of code ends without a break, that of a file with one.
  const text = code.replace(/\n?$/, '\n')
  const { success, error } = await window.workspace.writeFile(pathIn(folderPath, path), text, folderPath)
  if (!success) return tell(t('Erro ao salvar: ') + t(error))
  const content = t('Alterações salvas em **{arquivo}**', { arquivo: path })
  addLog(thread, 'file', 'Editado: {arquivo}', { arquivo: path })
  sayIn(thread, notice(content))
  void loadChatFolderFiles(thread)
}

export const applyFromChatBlock = (button: Element) => void applyToFile(activeThread()!, codeOf(button))
