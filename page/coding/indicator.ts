import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import type { CodeMessage, ToolLine } from './message'
import { activeProject, type CodeProjectState, isBusy, waitsForPerson } from './project'
import { stopTurn } from './turn'

/** In ms: the silence after which the indicator mentions it, and the length of a turn from which it has a Stop button. */
const CODE_SILENCIO_AVISO = 90_000
const CODE_LONGO = 120_000

/** A duration, such as 42s or 2m05s. */
const codeDuracao = (ms: number) => {
  const seconds = Math.max(0, Math.round(ms / 1000))
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m${`${seconds % 60}`.padStart(2, '0')}s`
}

/** What the agent is doing. */
const codeAtividadeAtual = (project: CodeProjectState) => {
  if (waitsForPerson(project)) return t('Esperando a sua resposta')
  if (project.phase === 'stopping') return t('parando…')
  const isRunningTool = (one: CodeMessage): one is ToolLine => one.tipo === 'ferramenta' && one.estado === 'rodando'
  const tool = project.mensagens.findLast(isRunningTool)
  if (tool) return `${[t(tool.acao), tool.alvo].filter(Boolean).join(' ')}…`
  const speech = project.mensagens.findLast(one => 'isStreaming' in one)
  return speech?.tipo === 'pensamento' && speech.isStreaming ? t('pensando…') : t('trabalhando…')
}

export const codeTextoIndicador = (project: CodeProjectState, now = Date.now()) => {
  const silence = now - project.ultimoEvento
  const isQuiet = silence > CODE_SILENCIO_AVISO && !waitsForPerson(project)
  return (
    `${codeAtividadeAtual(project)}  ${codeDuracao(now - project.turnoInicio)}` +
    (isQuiet ? t('  · sem sinal há ') + codeDuracao(silence) : '')
  )
}

/** The last line of a conversation while its agent works. */
export const workingIndicator = (project: CodeProjectState) => html`<div class="line">
  <div class="row works">
    <i></i><span id="codeTrabalhando">${codeTextoIndicador(project)}</span>
    ${
      Date.now() - project.turnoInicio > CODE_LONGO
        ? html`<button class="btn small" id="codeTrabParar" ?disabled=${project.phase === 'stopping'} @click=${() => stopTurn(project)}>
            ${icon('square')}<span>Parar</span>
          </button>`
        : nothing
    }
  </div>
</div>`

setInterval(() => {
  const project = activeProject()
  if (state.view === 'code' && project && isBusy(project)) redraw()
}, 1000)
