import { addFiles } from '../../documents/adding'
import { chooseFiles } from '../../documents/intake'
import { stage } from '../../documents/staged'
import { icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, redraw } from '../../kernel/markup'
import { coopToast } from '../../kernel/notice'
import type { ChatMessage } from '../../threads/message'
import { saveThread } from '../../threads/store'
import { activeThread } from '../../threads/thread'
import type { McpUploadWidget } from './upload'

/** Gives the thread the file that a tool asked for. It goes with the next prompt. */
const mcpWidgetArquivo = async (widget: McpUploadWidget) => {
  const thread = activeThread()
  const [file] = await chooseFiles(false)
  if (!thread || !file || widget.status !== 'aberto') return
  stage(thread, addFiles(thread, [file]))
  widget.status = 'enviado'
  widget.arquivo = file.name
  void saveThread(thread)
  redraw()
  coopToast(t('Arquivo anexado — envie a mensagem para entregar à IA.'))
}

export const renderMcpWidget = (message: ChatMessage, at: number) => {
  const widget = message as McpUploadWidget
  const { servidor, rotulo, status, arquivo } = widget
  return html`<section class="chat-card mcp-card" data-message-index=${at}>
    <header>${icon('upload')}<span><strong>Upload</strong> ${servidor}</span></header>
    <div class="chat-card-body">
      <p>${rotulo || t('Selecione o arquivo pedido pela ferramenta.')}</p>
      ${
        status === 'enviado'
          ? html`<p class="chat-card-part mcp-given">${icon('check')}<span>Arquivo entregue:</span><span>${arquivo}</span></p>`
          : html`<button class="btn small" @click=${() => mcpWidgetArquivo(widget)}>
              ${icon('upload')}<span>Selecionar arquivo</span>
            </button>`
      }
    </div>
  </section>`
}
