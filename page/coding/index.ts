import './button.css'
import type { EngineId } from '../../common/coding'
import { addAccountHooks } from '../account/lifecycle'
import { frame, isPhone } from '../kernel/frame'
import { type IconName, icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import { services } from '../kernel/services'
import { deviceState, state } from '../kernel/state'
import { HARNESS_NAME } from './harness-name'
import { forgetResumePoint, readResumePoint } from './resume-point'
import './devices'
import './download'
import './together'

/**
 * The coding screen, on the desktop only. The page starts with this file and its imports; all the rest comes through
 * `loadModule()`.
 *
 * `state.codeProjetos` has a record of each open folder (`project.ts`), on the screen or not. Engine events update the record of
 * their session (`handle-event.ts`, `apply-event.ts`), a small state machine runs its turns (`turn.ts`), and `screen.ts` draws
 * the selected one.
 *
 * The folders below hold features. `screen.ts` draws their views, except for `devices`, which is a tab of the settings. Most of
 * what else they do hooks into these:
 *
 * - `fixedTabs` (`viewer.ts`): tabs that each project has; `openTab(project, tab)` adds others
 * - `sessionStarts`, `projectReopens`, `turnEnds`, `toolSucceeds`, `projectCloses`, `engineEvents`, `filesChange`: events of a
 *   project (`project-events.ts`)
 */
const loadModule = () => import('./module')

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
  const resumePoint = readResumePoint()
  const { hasOpencode, sessions } = await code!.status()
  state.hasOpencode = hasOpencode
  if (sessions.length || resumePoint?.shown) await (await loadModule()).codeRetomar(resumePoint)
  forgetResumePoint()
  return !!resumePoint?.shown
}

if (code) addAccountHooks({ name: 'code', order: 60, restore: resume, shown: resume })

/** A badge with the number of projects, apart from the one on the screen, that wait for the person's answer. */
const waitingBadge = () => {
  const count = services.code?.waiting() ?? 0
  return count
    ? html`<em class="waits-count" title=${t('Projetos à sua espera: {n}', { n: count })}>${count}</em>`
    : nothing
}

const engineButton = (motor: EngineId, picture: IconName, title: string, name: string, note: string) => html`<button
  class="btn"
  title=${title}
  aria-label=${name}
  @click=${async () => (await loadModule()).openCodeModule(motor)}
>${icon(picture)}<span>${name}${note ? html`<small>${note}</small>` : nothing}</span></button>`

const everydayTitle = (motor: string) =>
  t(
    'Módulo Código/Terminal (Powered by {motor}) — ideal para programar, editar arquivos e corrigir erros no dia a dia com estabilidade.',
    { motor },
  )

const engineButtons = () => {
  const title = t(
    'Módulo Laboratório/Agente (Powered by {motor}) — ambiente modular para testar e criar fluxos avançados de automação com IA.',
    { motor: HARNESS_NAME },
  )
  const halves = state.hasOpencode
    ? html`${engineButton('opencode', 'code', everydayTitle('OpenCode'), t('Código/Terminal'), t('Recomendado'))}
        ${engineButton('harness', 'flask-conical', title, t('Laboratório/Agente'), 'Beta')}`
    : engineButton('harness', 'code', everydayTitle(HARNESS_NAME), t('Código/Terminal'), '')
  return html`<div class="code-split" id="codeSplitBtn">${halves} ${waitingBadge()}</div>`
}

if (code) {
  frame.corner.add({
    name: 'code',
    order: 5,
    view: () => (state.view === 'grid' && !isPhone() ? engineButtons() : nothing),
  })
  // A phone's top bar has no room for the buttons: they go into the side menu, and the badge onto the button that opens it.
  frame.menu.add({ name: 'code', view: () => (state.view === 'code' || isPhone() ? waitingBadge() : nothing) })
  frame.sideFoot.add({ name: 'code', order: -10, view: () => (isPhone() ? engineButtons() : nothing) })
}
