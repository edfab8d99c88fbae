import './frame.css'
import './view-as.css'
import './table.css'
import './controls.css'
import './long-table.css'
import { frame } from '../../kernel/frame'
import { icon, wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing, redraw } from '../../kernel/markup'
import { screens, showScreen } from '../../kernel/screen'
import { ownState, state } from '../../kernel/state'
import { sidePanel } from './panel'
import { mayOpenConsole, shownRole, type ViewAs } from './role'
import { tabToReopen } from './tab-to-reopen'
import { type ConsoleTab, consoleTabs, platformParts } from './tabs'

/** The open tab, the open part of "Plataforma", and the screen to return to when the console is closed. */
const consoleState = ownState('console', () => ({ tab: 'painel', part: 'ia', behind: 'grid' }))

const shownTabs = () => consoleTabs.rows.filter(({ when }) => when?.(shownRole()) ?? true)
const currentTab = () => shownTabs().find(({ name }) => name === consoleState.tab) ?? shownTabs()[0]
const currentPart = () => platformParts.get(consoleState.part)!

consoleTabs.add({
  name: 'plataforma',
  label: 'Plataforma',
  icon: 'crown',
  order: 70,
  when: role => role === 'superadmin',
  enter: () => currentPart().enter?.(),
  view: () => currentPart().view(),
})

/** Opens a tab and loads its data. For tabs that SuperAdmins have as a part of "Plataforma", that tab opens instead. */
const switchAdminTab = (name: string) => {
  consoleState.tab = shownTabs().some(tab => tab.name === name) ? name : 'plataforma'
  sidePanel.now = null
  tabToReopen.set(consoleState.tab)
  void currentTab().enter?.()
  redraw(() => document.querySelector('.console .scroller')?.scrollTo(0, 0))
}

const trocarSubAbaPlataforma = (name: string) => {
  consoleState.part = name
  switchAdminTab('plataforma')
}

const show = (tab: string) => {
  if (state.view !== 'console') consoleState.behind = state.view
  showScreen('console')
  switchAdminTab(tab)
}

export const openAdminConsole = (tab = 'painel') => {
  if (mayOpenConsole()) show(tab)
}

const closeAdminConsole = () => showScreen(consoleState.behind)

/** Shows a SuperAdmin the program as somebody in an organisation sees it, until it is called with `null`. */
export const verComo = (as: ViewAs | null) => {
  if (state.adminRole !== 'superadmin') return
  state.viewAs = as
  state.answers = as ? new Map() : state.ownAnswers
  show('painel')
}

const tabButton = ({ name, label, icon: picture }: ConsoleTab) => {
  const on = name === currentTab().name
  const holdsParts = name === 'plataforma'
  return html`<button
      class="nav ${holdsParts ? 'stays' : on ? 'on' : ''}"
      aria-current=${on && !holdsParts ? 'page' : nothing}
      aria-expanded=${holdsParts ? on : nothing}
      @click=${() => switchAdminTab(name)}
    >${icon(picture)}<span class="cut">${t(label)}</span></button>
    ${
      on && holdsParts
        ? platformParts.rows.map(
            part => html`<button
              class="nav sub ${part === currentPart() ? 'on' : ''}"
              aria-current=${part === currentPart() ? 'page' : nothing}
              @click=${() => trocarSubAbaPlataforma(part.name)}
            ><span class="cut">${t(part.label)}</span></button>`,
          )
        : nothing
    }`
}

screens.add({
  name: 'console',
  look: 'console',
  side: () => html`
    <button class="nav console-back" @click=${closeAdminConsole}>${icon('arrow-left')}<span class="cut">Voltar ao app</span></button>
    ${shownTabs().map(tabButton)}`,
  top: () => html`<h1 class="grow cut">Administração</h1>`,
  main: () => html`<div class="scroller" tabindex="0"><div class="console-page">${currentTab().view()}</div></div>`,
  beside: () => sidePanel.now?.view(),
  // After the person has left the console, in whatever way, a reload doesn't open it again.
  leave: () => tabToReopen.set(''),
})

frame.float.add({
  name: 'view-as',
  order: 0,
  view: () => {
    const { viewAs } = state
    if (!viewAs) return nothing
    return html`<div class="row view-as" id="verComoBar" role="status">
      ${icon('eye')}
      <span class="cut"><span>Visualizando o Velmora como</span> <b>${viewAs.role === 'orgadmin' ? t('admin') : t('membro')}</b> da empresa <b>${viewAs.orgName}</b></span>
      ${wordButton(t('Voltar a ver como SuperAdmin'), () => verComo(null), 'small')}
    </div>`
  },
})
