import { diffCounts, diffRuns } from '../../common/diff'
import { type ActionContext, codeOf } from '../chat/code-actions'
import { diffView } from '../content/change'
import { askConfirmation, showAlert, vxPrompt } from '../kernel/dialog'
import { t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import { putMessage } from '../threads/put-message'
import { activeThread, addLog } from '../threads/thread'
import { loadChatFolderFiles } from './folder'
import { whyNotOverwrite } from './known-text'
import { isLinkedHere, NOT_CHOSEN } from './links'
import { notice } from './notice'
import { fullPath } from './paths'

/** Asks the person whether a text may replace a file, and shows the differences. */
const mayWrite = (path: string, text: string, change = '') => {
  const question = t('Salvar alterações em "{arquivo}"? O conteúdo atual será substituído.', { arquivo: path })
  const [plus, minus] = diffCounts(change)
  // Counted in characters, since a minified file is a single line.
  const lengthOf = (wanted: string) =>
    diffRuns(change).reduce((sum, { kind, text }) => (kind === wanted ? sum + text.length : sum), 0)
  const losesMuch = text.length < (text.length - lengthOf('added') + lengthOf('deleted')) / 2
  const comparison = () => html`
    <p>
      ${losesMuch ? html`<b class="says-bad">Mais da metade do arquivo se perde.</b>` : nothing}
      <span class="says-good">+${plus}</span> <span class="says-bad">−${minus}</span>
    </p>
    ${diffView(change)}`
  return askConfirmation(question, t('Salvar'), losesMuch, change ? comparison : undefined)
}

/** Writes code from a reply into a file of the thread's folder, or anywhere else that the person allows. */
export const applyFromChatBlock = async (button: Element, { thread = activeThread()! }: ActionContext) => {
  const { folderPath, messages } = thread
  if (!folderPath)
    return showAlert(t('Nenhuma pasta vinculada. Escolha uma com "Adicionar pasta", no painel ao lado da conversa.'))
  if (!window.workspace) return showAlert(t('Aplicar em um arquivo só é possível no programa de desktop do Velmora.'))
  const refuse = (why: string) => showAlert(t('Erro ao salvar: ') + t(why))
  if (!isLinkedHere(thread)) return refuse(NOT_CHOSEN)
  const bubble = button.closest<HTMLElement>('[data-message-index]')!
  const [reply, code] = [messages[Number(bubble.dataset.messageIndex)], codeOf(button)]
  const path = (await vxPrompt(t('Caminho do arquivo para salvar (relativo à pasta ou absoluto):')))?.trim()
  if (!path) return
  const place = fullPath(folderPath, path)
  // A file ends with a line break, which a block of code lacks.
  const text = code.replace(/\n?$/, '\n')
  const compared = await window.workspace.compareFile(place, text, folderPath)
  if (!compared.success) return refuse(compared.error)
  const { from, change } = compared
  const whyNot = from && whyNotOverwrite(thread, reply, code, place, from)
  if (whyNot) return refuse(whyNot)
  if (!(await mayWrite(path, text, change))) return
  const written = await window.workspace.writeFile(place, text, folderPath, from)
  if (!written.success) return refuse(written.error)
  const { version } = written
  const content = t('Alterações salvas em **{arquivo}**', { arquivo: path })
  addLog(thread, 'file', 'Editado: {arquivo}', { arquivo: path })
  putMessage(thread, notice(content, { place, version, isWritten: true }))
  void loadChatFolderFiles(thread)
}
