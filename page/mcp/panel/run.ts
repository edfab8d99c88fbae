import { argumentsOf } from '../../../common/calls'
import { extractPictures } from '../../../common/mcp/result'
import type { McpTool } from '../../../common/mcp/summary'
import { promptField } from '../../chat/prompt'
import { closeAllDialogs } from '../../kernel/dialog'
import { iconButton, spinner, wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { longText } from '../../kernel/long-text'
import { html, nothing, redraw } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { coopToast } from '../../kernel/toast'
import { beginOpenChat, continueThread } from '../../threads/open'
import { activeThread } from '../../threads/thread'
import { velmoraMcp } from '../servers/bridge'
import { exampleFor } from './example'
import { attachResult, resultsIn, type ToolRun } from './results'

/** As JSON, since names may contain any separator. */
const keyOf = (server: string, tool: string) => JSON.stringify([server, tool])

const mcpExecutar = async (run: ToolRun, server: string, tool: string) => {
  if (run.abortController) return
  const args = argumentsOf(run.args)
  if (!args) {
    run.failure = t('Argumentos precisam ser JSON válido.')
    return redraw()
  }
  const controller = new AbortController()
  run.abortController = controller
  run.failure = undefined
  redraw()
  try {
    const { text, pictures } = extractPictures(await velmoraMcp.call(server, tool, args, controller.signal))
    run.result = text
    run.pictures = pictures.map(({ type, data }) => `data:${type};base64,${data}`)
  } catch (error) {
    if (!controller.signal.aborted) run.failure = `MCP: ${(error as Error).message}`
  }
  run.abortController = undefined
  redraw()
}

/** Attaches a result to the next prompt of the open thread, or of a new one, and leads the person there. */
const mcpUsarNoChat = (server: string, tool: string, result: string) => {
  const thread = activeThread() ?? beginOpenChat()
  attachResult(thread, server, tool, result)
  closeAllDialogs()
  if (state.view !== 'chat') continueThread(thread.id)
  redraw(() => promptField()?.focus())
  coopToast(t('Resultado pronto: entra junto com a sua próxima mensagem.'))
}

const runButton = (server: string, tool: string, run: ToolRun) => {
  const look = `small ${run.result === undefined ? 'go' : ''}`
  return run.abortController
    ? wordButton(t('Parar'), () => run.abortController?.abort(), look, 'square')
    : wordButton(t('Executar'), () => mcpExecutar(run, server, tool), look, 'play')
}

const runForm = (server: string, { nome, schema }: McpTool, run: ToolRun) => {
  const example = exampleFor(schema)
  const setArgs = (args: string) => {
    run.args = args
    run.failure = undefined
    redraw()
  }
  return html`<div class="run">
    <textarea
      class="field"
      rows=${Math.min(8, Math.max(2, (run.args || `\n${example}`).split('\n').length))}
      spellcheck="false"
      autocapitalize="off"
      aria-label="Argumentos em JSON"
      placeholder=${`${t('Argumentos em JSON. Ex.:')}\n${example}`}
      .value=${run.args}
      @input=${(event: Event) => setArgs((event.target as HTMLTextAreaElement).value)}
    ></textarea>
    <div class="row">
      ${runButton(server, nome, run)}
      ${
        run.result === undefined
          ? nothing
          : wordButton(
              t('Usar resultado no chat'),
              () => mcpUsarNoChat(server, nome, run.result!),
              'small go use',
              'message-square-plus',
            )
      }
      ${
        run.args.trim() || example === '{}'
          ? nothing
          : wordButton(t('Preencher com o exemplo'), () => setArgs(example), 'small quiet')
      }
      ${wordButton(t('Fechar'), () => toggleTool(server, nome), 'small quiet close')}
    </div>
    <p role="status" class=${run.failure ? 'says-bad' : 'muted'}>${
      run.abortController ? html`${spinner()} ${t('Executando {nome}…', { nome })}` : run.failure
    }</p>
    ${
      run.result === undefined
        ? nothing
        : html`<pre tabindex="0" aria-label="Resultado">${longText(run.result || t('(sem texto)'))}</pre>
            ${run.pictures?.map(address => html`<img src=${address} alt="imagem do resultado" />`)}`
    }
  </div>`
}

/** Opens or closes the form that runs a tool. Only one is open at a time. */
const toggleTool = (server: string, tool: string) => {
  const key = keyOf(server, tool)
  state.mcpPanel.openTool = state.mcpPanel.openTool === key ? null : key
  redraw(() => state.mcpPanel.openTool && document.querySelector<HTMLElement>('.mcp-panel .run textarea')?.focus())
}

const runOf = (key: string) => {
  const { runs } = resultsIn(activeThread())
  const run = runs.get(key) ?? { args: '' }
  runs.set(key, run)
  return run
}

/** A tool in the list of its server, with the form that runs it. */
export const toolView = (server: string, tool: McpTool) => {
  const key = keyOf(server, tool.nome)
  const isOpen = state.mcpPanel.openTool === key
  return html`<li class=${isOpen ? 'open' : ''}>
    <div class="row">
      <div class="grow">
        <strong>${tool.nome}</strong>
        ${tool.descricao ? html`<p class="muted" title=${isOpen ? nothing : tool.descricao}>${tool.descricao}</p>` : nothing}
      </div>
      ${iconButton('play', `${t('Executar')}: ${tool.nome}`, () => toggleTool(server, tool.nome), {
        title: t('Executar'),
        look: isOpen ? 'on' : '',
        expanded: isOpen,
      })}
    </div>
    ${isOpen ? runForm(server, tool, runOf(key)) : nothing}
  </li>`
}
