import './dialog.css'
import { openDialog } from '../kernel/dialog'
import { frame } from '../kernel/frame'
import { type IconName, icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { deviceState } from '../kernel/state'
import { newTable, type Row } from '../kernel/table'

/** A tab of the settings. */
interface SettingsTab extends Row {
  /** Portuguese; translated when shown. */
  label: string
  icon: IconName
  view: () => unknown
  /** Runs whenever the tab comes up. */
  onShow?: () => void
  /** Whether it shows at all. */
  when?: () => boolean
}

export const settingsTabs = newTable<SettingsTab>()

/** The tab that showed last, for as long as the page lives. */
const own = deviceState({ settingsTab: '' })

let leave: (() => void) | null = null

let tabs: SettingsTab[] = []

/** While the settings are open, a tab that comes later stands last: none moves away under the pointer. */
const shownTabs = () => {
  const now = settingsTabs.rows.filter(tab => tab.when?.() ?? true)
  const before = leave ? tabs.filter(tab => now.includes(tab)) : []
  tabs = [...before, ...now.filter(tab => !before.includes(tab))]
  return tabs
}
const current = () => shownTabs().find(tab => tab.name === own.settingsTab) ?? shownTabs()[0]

/** Whether somebody looks at this tab now. */
export const settingsTabShows = (id: string) => leave !== null && current().name === id

const show = (tab: string, behavior?: ScrollBehavior) => {
  own.settingsTab = tab
  current().onShow?.()
  redraw(() => {
    document.querySelector('.settings-tab')?.scrollTo(0, 0)
    // On a phone, the tabs are a row that goes on out of sight.
    document.querySelector('.settings-tabs .on')?.scrollIntoView({ block: 'nearest', inline: 'center', behavior })
  })
}

export const switchSettingsTab = (id: string) => show(id, 'smooth')

export const closeSettingsModal = () => leave?.()

export const openSettingsModal = (tab = own.settingsTab) => {
  void services.models?.loadUserFeatures()
  show(tab)
  leave ??= openDialog({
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
      leave = null
    },
  })
}

frame.sideFoot.add({
  name: 'settings',
  order: 10,
  view: () =>
    html`<button class="nav" id="settingsBtn" @click=${() => openSettingsModal()}>${icon('settings')}<span class="cut">Configurações</span></button>`,
})
