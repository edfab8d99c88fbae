import './trajectory.css'
import { guard } from 'lit-html/directives/guard.js'
import type { TrajectoryEntry } from '../../../common/coding'
import { downloadFile } from '../../chat/code-actions'
import { choiceBar } from '../../kernel/choices'
import { bound } from '../../kernel/fields'
import { icon, iconButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing, redraw } from '../../kernel/markup'
import { ownState } from '../../kernel/state'
import { hsPresetObj } from '../agent/presets'
import { hsEffortSalvo, isHarness } from '../agent/settings'
import { codeAcessoSalvo } from '../engine-choices'
import type { CodeProjectState } from '../project'
import { hsFeedHtml } from './feed'
import { hsStats } from './numbers'
import { askTrajectory, NO_TRAJECTORY, trajectoryOf } from './record'
import { hsLinhaTempo } from './timeline'

const turns = (entries: TrajectoryEntry[], filter: string) => {
  if (!entries.length) return html`<p class="faint">Sem turnos ainda.</p>`
  const numbers = [...new Set(entries.map(({ turno }) => turno))]
  return numbers.map(n => {
    const steps = entries.filter(({ turno }) => turno === n)
    return html`<h3 class="fine">${t('Turn {n}', { n })}</h3>${hsFeedHtml(steps, filter)}`
  })
}

const calls = (entries: TrajectoryEntry[], filter: string) => {
  const steps = entries.filter(({ tipo }) => tipo === 'modelo' || tipo === 'tool')
  return steps.length ? hsFeedHtml(steps, filter) : html`<p class="faint">Sem chamadas ainda.</p>`
}

const VIEWS = { dur: hsLinhaTempo, turns, calls }
type View = keyof typeof VIEWS

/** The selected view of a session's steps, and the text that they are searched for. */
const moduleState = ownState('hsTrajectory', () => ({ hsTrajVisao: 'dur' as View, hsTrajFiltro: '' }))

const hsTrocarVisao = (view: View) => {
  moduleState.hsTrajVisao = view
  redraw()
}

export const hasTrajectory = ({ sessionId }: CodeProjectState) => !!sessionId && isHarness()

export const trajectory = (project: CodeProjectState) => {
  const record = trajectoryOf(project)
  const { entradas } = record
  const { hsTrajVisao: shown } = moduleState
  const filter = moduleState.hsTrajFiltro.toLowerCase()
  const views = { dur: t('Duration'), turns: t('Turns'), calls: t('Calls') }
  return html`<div class="trajectory" id="hsTraj">
    <div class="row">
      ${choiceBar(views, shown, hsTrocarVisao)}
      <label class="row find">
        ${icon('search')}
        <input
          id="hsTrajBusca"
          type="search"
          placeholder="Search trajectory…"
          aria-label="Search trajectory…"
          ${bound(moduleState, 'hsTrajFiltro')}
        />
      </label>
    </div>
    <div class="scroller" id="hsTrajCorpo">
      ${
        record === NO_TRAJECTORY
          ? html`<p class="faint">Sem trajetória ainda — envie um pedido.</p>`
          : guard(
              [record, shown, filter],
              () => html`
                ${VIEWS[shown](entradas, filter)}
                ${shown === 'dur' ? nothing : html`<h3 class="fine">Todos os passos</h3>`}
                ${hsFeedHtml(entradas, filter)}`,
            )
      }
    </div>
  </div>`
}

/** The time and the tokens that the session has used so far. */
export const statsLine = (project: CodeProjectState) => {
  if (!hasTrajectory(project)) return nothing
  const { stats } = trajectoryOf(project)
  const line = stats ? hsStats(stats) : ''
  return html`<p class="stats cut" id="hsStats" title=${line}>${line}</p>`
}

/** Downloads the engine's record of a project's session, with the agent's settings. */
const hsBaixarLog = async (project: CodeProjectState) => {
  const { entradas, stats } = await askTrajectory(project).catch(() => NO_TRAJECTORY)
  const log = {
    geradoEm: new Date().toISOString(),
    motor: 'harness',
    preset: hsPresetObj().nome,
    acesso: codeAcessoSalvo(),
    effort: hsEffortSalvo(),
    stats,
    entradas,
  }
  downloadFile(`velmora-harness-log-${Date.now()}.json`, 'application/json', JSON.stringify(log, null, 2))
}

export const logButton = (project: CodeProjectState) => {
  const title = t('Baixar o log da sessão (JSON)')
  return hasTrajectory(project)
    ? iconButton('file-down', t('Session log'), () => hsBaixarLog(project), { title })
    : nothing
}
