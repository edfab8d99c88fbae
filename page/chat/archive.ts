import { askConfirmation, openQuestion } from '../kernel/dialog'
import { wordButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html } from '../kernel/markup'
import { showScreen } from '../kernel/screen'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { coopToast } from '../kernel/toast'
import { archiveThread } from '../threads/actions'
import { loadThread } from '../threads/load'
import { saveThread } from '../threads/store'
import { activeThread, addLog, dateText, isVault, type Thread } from '../threads/thread'
import { isBeingAnswered, waitForReplyText } from './turn'

const archive = ({ id }: Thread) => {
  const isOpen = state.activeThreadId === id
  void archiveThread(id, true)
  if (isOpen) showScreen('grid')
}

/** Asks before a thread is archived, and offers to download it first. Resolves when the dialog is closed. */
export const confirmArchiveThread = async (id: number) => {
  const thread = await loadThread(id)
  if (!thread) return
  await openQuestion(answer => ({
    title: t('Arquivar Thread'),
    look: 'asks',
    body: () => html`<p class="muted">Tem certeza que deseja arquivar esta thread? Você pode baixá-la antes.</p>`,
    footer: () => [
      services.exporting &&
        wordButton(
          t('Baixar thread'),
          () => {
            void downloadThreadHtml(thread.id)
            answer()
          },
          'quiet',
          'download',
        ),
      wordButton(t('Cancelar'), () => answer()),
      wordButton(
        t('Arquivar'),
        () => {
          archive(thread)
          answer()
        },
        'go',
        '',
        { autofocus: true },
      ),
    ],
  }))
}

export const archiveCurrentThread = () => {
  if (state.activeThreadId != null) void confirmArchiveThread(state.activeThreadId)
}

/** Downloads a thread as an HTML page, and resolves to whether that worked. An answer that is being written has to end first. */
export const downloadThreadHtml = async (id: number): Promise<boolean> => {
  const thread = await loadThread(id)
  if (thread && (await isBeingAnswered(thread))) {
    coopToast(waitForReplyText())
    return false
  }
  if (!thread || !(await services.exporting?.vxExportarThread(thread))) return false
  thread.lastDownloaded = dateText()
  void saveThread(thread)
  return true
}

/** "Salvar HTML" for the open thread. Asks first if the thread is private. */
export const saveAsHtml = async () => {
  const thread = activeThread()
  if (!thread) return
  const text = t(
    'Esta thread é privada (Modo Cofre) — o conteúdo dela fica só neste aparelho.\n\nAo salvar em HTML, você cria uma cópia que sai do ambiente privado. A partir daí, a privacidade dessa informação passa a ser responsabilidade sua (onde você guarda, com quem compartilha).\n\nDeseja exportar mesmo assim?',
  )
  if (isVault(thread) && !(await askConfirmation(text))) return
  if (!(await downloadThreadHtml(thread.id))) return
  addLog(thread, 'export', 'Thread exportada em HTML')
  void saveThread(thread)
}
