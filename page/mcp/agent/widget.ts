import { addFiles, untilRead } from '../../documents/adding'
import { fileOf } from '../../documents/files'
import { chooseFiles } from '../../documents/intake'
import { stage } from '../../documents/staged'
import { icon, spinner } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, redraw } from '../../kernel/markup'
import { coopToast } from '../../kernel/toast'
import type { ChatMessage } from '../../threads/message'
import { saveThread } from '../../threads/store'
import type { Thread } from '../../threads/thread'
import type { McpUploadWidget } from './upload'

/** Upload cards whose file is still being read, by `mid`. */
const busy = new Set<string>()

/** Adds the file that a tool asked for to the thread, and once it was read, to the next prompt. */
const mcpWidgetArquivo = async (thread: Thread, widget: McpUploadWidget) => {
  const [file] = await chooseFiles(false)
  if (!file || widget.status !== 'aberto' || busy.has(widget.mid)) return
  busy.add(widget.mid)
  redraw()
  const [fid] = addFiles(thread, [file])
  await untilRead(fid)
  busy.delete(widget.mid)
  const added = fileOf(thread, fid)
  const problem = !added?.content && added?.extractError
  if (problem) coopToast(t('Não consegui anexar o arquivo: ') + t(problem))
  else if (added) {
    stage(thread, [fid])
    Object.assign(widget, { status: 'enviado', arquivo: file.name })
    void saveThread(thread)
    coopToast(t('Arquivo anexado — envie a mensagem para entregar à IA.'))
  }
  redraw()
}

export const renderMcpWidget = (message: ChatMessage, at: number, thread: Thread) => {
  const widget = message as McpUploadWidget
  const { mid, servidor, rotulo, status, arquivo } = widget
  const isBusy = busy.has(mid)
  return html`<section class="chat-card mcp-card" data-message-index=${at}>
    <header>${icon('upload')}<span><strong>Upload</strong> ${servidor}</span></header>
    <div class="chat-card-body">
      <p>${rotulo || t('Selecione o arquivo pedido pela ferramenta.')}</p>
      ${
        status === 'enviado'
          ? html`<p class="row chat-card-part mcp-given">${icon('check')}Arquivo entregue:<span>${arquivo}</span></p>`
          : html`<button class="btn small" ?disabled=${isBusy} @click=${() => mcpWidgetArquivo(thread, widget)}>
              ${isBusy ? spinner() : icon('upload')}Selecionar arquivo
            </button>`
      }
    </div>
  </section>`
}
