import './button.css'
import type { EngineId } from '../../common/coding'
import { onAccount } from '../account/lifetime'
import { frame, isPhone } from '../kernel/frame'
import { type IconName, icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import { services } from '../kernel/services'
import { deviceState, state } from '../kernel/state'
import { forgetLeft, readLeft } from './left'
import { HARNESS } from './names'
import './devices'
import './download'
import './together'

/**
 * The coding screen, on the desktop only. The page loads this file with its buttons; all the rest comes through `inside()`.
 *
 * `state.codeProjetos` has a record of each open folder (`project.ts`), on the screen or not. Engine events update the record of
 * their session (`listen.ts`, `events.ts`), a small state machine runs its turns (`turn.ts`), and `screen.ts` draws the selected
 * one.
 *
 * The folders below hold features. `screen.ts` draws their views, and everything else in them hooks into these:
 *
 * - `fixedTabs` (`viewer.ts`): tabs that each project has; `openTab(project, tab)` adds others
 * - `sessionStarts`, `projectReturns`, `turnEnds`, `toolEnds`, `projectEnds`, `engineSays`, `filesChange` (`moments.ts`):
 *   callbacks for what happens to a project
 */
const inside = () => import('./inside')

declare module '../kernel/state' {
  interface State {
    /** Whether the program `opencode` is installed on this machine. */
    hasOpencode: boolean
  }
}
deviceState({ hasOpencode: false })

const code = window.velmoraCode

/** After a reload, even offline: picks up running agents, and this screen if it was open. Resolves to whether it was. */
const resume = async () => {
  const left = readLeft()
  const { hasOpencode, sessions } = await code!.status()
  state.hasOpencode = hasOpencode
  if (sessions.length || left?.shown) await (await inside()).codeRetomar(left)
  forgetLeft()
  return !!left?.shown
}

if (code) onAccount({ name: 'code', order: 60, recall: resume, shown: resume })

/** A badge with the number of projects, apart from the one on the screen, that wait for the person's answer. */
const waiting = () => {
  const count = services.code?.waiting() ?? 0
  return count
    ? html`<em class="waits-count" title=${t('Projetos à sua espera: {n}', { n: count })}>${count}</em>`
    : nothing
}

const half = (motor: EngineId, picture: IconName, title: string, name: string, note: string) => html`<button
  class="btn"
  title=${title}
  aria-label=${name}
  @click=${async () => (await inside()).openCodeModule(motor)}
>${icon(picture)}<span>${name}${note ? html`<small>${note}</small>` : nothing}</span></button>`

const everyday = (motor: string) =>
  t(
    'Módulo Código/Terminal (Powered by {motor}) — ideal para programar, editar arquivos e corrigir erros no dia a dia com estabilidade.',
    { motor },
  )

const entrance = () => {
  const title = t(
    'Módulo Laboratório/Agente (Powered by {motor}) — ambiente modular para testar e criar fluxos avançados de automação com IA.',
    { motor: HARNESS },
  )
  const halves = state.hasOpencode
    ? html`${half('opencode', 'code', everyday('OpenCode'), t('Código/Terminal'), t('Recomendado'))}
        ${half('harness', 'flask-conical', title, t('Laboratório/Agente'), 'Beta')}`
    : half('harness', 'code', everyday(HARNESS), t('Código/Terminal'), '')
  return html`<div class="code-split" id="codeSplitBtn">${halves} ${waiting()}</div>`
}

if (code) {
  frame.corner.add({
    name: 'code',
    order: 5,
    view: () => (state.view === 'grid' && !isPhone() ? entrance() : nothing),
  })
  // A phone's top bar has no room for the buttons: they go into the side menu, and the badge onto the button that opens it.
  frame.menu.add({ name: 'code', view: () => (state.view === 'code' || isPhone() ? waiting() : nothing) })
  frame.sideFoot.add({ name: 'code', order: -10, view: () => (isPhone() ? entrance() : nothing) })
}
