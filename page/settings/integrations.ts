import { html } from '../kernel/markup'
import { newTable, type Piece } from '../kernel/table'
import { openSettingsModal, settingsTabs } from './dialog'

/** Features add their connections to other services here. Each gets a section in the tab "Integrações". */
export const integrations = newTable<Piece & { when?: () => boolean; onShow?: () => void }>()

const present = () => integrations.rows.filter(({ when }) => when?.() ?? true)

settingsTabs.add({
  name: 'integracoes',
  label: 'Integrações',
  order: 40,
  icon: 'blocks',
  when: () => present().length > 0,
  onShow() {
    for (const { onShow } of present()) onShow?.()
  },
  view: () => html`${present().map(({ view }) => view())}`,
})

export const openIntegrations = () => openSettingsModal('integracoes')
