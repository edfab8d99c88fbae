import { html } from '../kernel/markup'
import { newTable, type Piece, pieces } from '../kernel/table'
import { openSettingsModal, settingsTabs } from './dialog'

/** What connects the account to other services: each has a part of one tab. */
export const integrations = newTable<Piece & { onShow?: () => void }>()

settingsTabs.add({
  name: 'integracoes',
  label: 'Integrações',
  order: 40,
  icon: 'plug',
  when: () => integrations.rows.length > 0,
  onShow() {
    for (const { onShow } of integrations.rows) onShow?.()
  },
  view: () => html`${pieces(integrations)}`,
})

export const openIntegrations = () => openSettingsModal('integracoes')
