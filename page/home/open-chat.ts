import './open-chat.css'
import { messageList } from '../chat/conversation'
import { clearPrompt, promptField } from '../chat/prompt'
import { promptBox } from '../chat/prompt-box'
import { dropZone, receberArquivosNaBarra } from '../documents/intake'
import { askConfirmation } from '../kernel/dialog'
import { closeDrawers, isMobileLayout } from '../kernel/frame'
import { icon, iconButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { newTable, type Piece, pieces } from '../kernel/table'
import { removeThread } from '../threads/actions'
import { activateThread, continueThread, deactivateThread, saveDraft } from '../threads/open'
import { activeThread, type Thread } from '../threads/thread'
import { isUnused } from '../threads/virgin'

/** Pieces below the prompt box, until the conversation begins. */
export const openChatFoot = newTable<Piece>()

/** Called when the grid shows: opens the thread of its chat, and closes any other one. */
export const enterOpenChat = () => {
  const { openChat } = state
  if (openChat && !openChat.archived && state.threads.includes(openChat)) activateThread(openChat)
  else deactivateThread()
}

/**
 * Starts a new conversation. The last one stays as a thread, unless nothing was done in it but adding files: then it is deleted,
 * and the text in the prompt box stays for the new one. If it still has files, the person has to confirm first.
 */
const openChatNovaConversa = async () => {
  const thread = activeThread()
  const isDiscarded = !!thread && isUnused({ ...thread, kind: undefined, attachments: [] })
  const nomes = isDiscarded && thread.attachments.map(({ name }) => name).join(', ')
  if (nomes && !(await askConfirmation(t('Descartar os arquivos?\n\n{nomes}', { nomes }), t('Descartar'), true))) return
  const typed = state.promptText
  if (isDiscarded) clearPrompt(thread)
  state.openChat = null
  deactivateThread()
  if (isDiscarded) {
    state.promptText = typed
    saveDraft()
    void removeThread(thread.id)
  }
  redraw(() => promptField()?.focus())
}

const openWhole = ({ id }: Thread) => {
  closeDrawers()
  continueThread(id)
}

/**
 * The chat beside the grid: an ordinary thread, which its first prompt or file creates. The actions for single messages are only
 * available in the full view of the thread.
 */
export const openChat = () => {
  if (isMobileLayout() && state.drawer !== 'right') return ''
  const thread = activeThread()
  const isBegun = !!thread?.messages.some(({ role }) => role === 'user')
  return html`<div class="open-chat ${isBegun ? '' : 'new'}">
    <section class="add-files">
      <h2>Adicionar arquivo</h2>
      ${dropZone(t('Arraste um arquivo aqui'), receberArquivosNaBarra)}
      <p class="faint">Os arquivos anexados aqui acompanham a próxima mensagem do chat aberto.</p>
    </section>
    <h2>
      <span class="grow">Chat aberto</span>
      ${
        thread && isBegun
          ? iconButton('arrow-up-right', t('Abrir thread'), () => openWhole(thread), {
              title: t('Abrir a conversa na thread completa'),
            })
          : ''
      }
      ${thread ? iconButton('plus', t('Nova conversa'), openChatNovaConversa, { title: t('Começar uma nova conversa') }) : ''}
    </h2>
    ${
      thread
        ? messageList()
        : html`<div class="minor empty none">
            ${icon('message-circle', 'faint')}
            <p>Comece uma conversa — a thread é criada ao enviar.</p>
          </div>`
    }
    ${promptBox()} ${isBegun ? '' : pieces(openChatFoot)}
  </div>`
}
