import './dialog.css'
import { openDialog } from '../kernel/dialog'
import { frame } from '../kernel/frame'
import { type IconName, icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { deviceState } from '../kernel/state'
import { newTable, type Row } from '../kernel/table'

interface SettingsTab extends Row {
  /** Portuguese; translated when shown. */
  label: string
  icon: IconName
  view: () => unknown
  /** Runs whenever the tab is opened. */
  onShow?: () => void
  /** Whether the tab is available. If absent, it always is. */
  when?: () => boolean
}

export const settingsTabs = newTable<SettingsTab>()

/** The tab that was open last, until the page closes. */
const moduleState = deviceState({ settingsTab: '' })

let closeDialog: (() => void) | null = null

let tabs: SettingsTab[] = []

/** The available tabs. One that is added while the settings are open comes last, so that none moves under the pointer. */
const shownTabs = () => {
  const available = settingsTabs.rows.filter(tab => tab.when?.() ?? true)
  const alreadyShown = closeDialog ? tabs.filter(tab => available.includes(tab)) : []
  tabs = [...alreadyShown, ...available.filter(tab => !alreadyShown.includes(tab))]
  return tabs
}
const current = () => shownTabs().find(tab => tab.name === moduleState.settingsTab) ?? shownTabs()[0]

/** Whether the settings are open, with this tab. */
export const isSettingsTabOpen = (id: string) => closeDialog !== null && current().name === id

const show = (tab: string, behavior?: ScrollBehavior) => {
  moduleState.settingsTab = tab
  current().onShow?.()
  redraw(() => {
    document.querySelector('.settings-tab')?.scrollTo(0, 0)
    // On a phone, the tabs are a row that scrolls sideways.
    document.querySelector('.settings-tabs .on')?.scrollIntoView({ block: 'nearest', inline: 'center', behavior })
  })
}

export const switchSettingsTab = (id: string) => show(id, 'smooth')

export const closeSettingsModal = () => closeDialog?.()

export const openSettingsModal = (tab = moduleState.settingsTab) => {
  void services.models?.loadUserFeatures()
  show(tab)
  closeDialog ??= openDialog({
    get title() {
      return t('Configurações')
    },
    look: 'settings',
    body: () => html`
      <div class="settings-tabs" role="tablist">
        ${shownTabs().map(
          one => html`<button
            class="nav ${one === current() ? 'on' : ''}"
            role="tab"
            aria-selected=${one === current()}
            @click=${() => switchSettingsTab(one.name)}
          >
            ${icon(one.icon)}<span class="cut">${t(one.label)}</span>
          </button>`,
        )}
      </div>
      <section class="settings-tab" id="tab-${current().name}" role="tabpanel">${current().view()}</section>`,
    onClose: () => {
      closeDialog = null
    },
  })
}

frame.sideFoot.add({
  name: 'settings',
  order: 10,
  view: () =>
    html`<button class="nav" id="settingsBtn" @click=${() => openSettingsModal()}>${icon('settings')}<span class="cut">Configurações</span></button>`,
})
