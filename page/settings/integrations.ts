import { html } from '../kernel/markup'
import { newTable, type Piece } from '../kernel/table'
import { openSettingsModal, settingsTabs } from './dialog'

/** Features add their connections to other services here. Each gets a section in the tab "Integrações". */
export const integrations = newTable<Piece & { when?: () => boolean; onShow?: () => void }>()

const availableIntegrations = () => integrations.rows.filter(({ when }) => when?.() ?? true)

settingsTabs.add({
  name: 'integracoes',
  label: 'Integrações',
  order: 40,
  icon: 'blocks',
  when: () => availableIntegrations().length > 0,
  onShow() {
    for (const { onShow } of availableIntegrations()) onShow?.()
  },
  view: () => html`${availableIntegrations().map(({ view }) => view())}`,
})

export const openIntegrations = () => openSettingsModal('integracoes')
