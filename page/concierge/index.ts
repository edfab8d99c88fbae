import './button.css'
import './search-panel'
import { addAccountHooks } from '../account/lifecycle'
import { edition } from '../account/settings'
import { threadActions } from '../chat/header'
import { openChatFoot } from '../home/open-chat'
import { frame, isPhone } from '../kernel/frame'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import { shortcuts, shortcutText } from '../kernel/shortcuts'
import { state } from '../kernel/state'
import { aiModes } from '../models/modes'
import { fecharBusca } from './search-panel'

/** Opens or closes the concierge, the program's own assistant. Its code isn't part of the page's first load. */
const alternarConcierge = async () => {
  fecharBusca()
  // If the import fails, `offline/` tells the person why.
  const panel = await import('./panel').catch(() => undefined)
  panel?.alternarConcierge()
}

/** Whether the concierge is available. It needs the service to reach a model. */
const isAvailable = () => !!edition.backend && !!state.currentUser

// Loaded as soon as the page is idle, so that people can type right after they have opened the concierge.
addAccountHooks({
  name: 'concierge-code',
  order: 50,
  shown: () => void requestIdleCallback(() => isAvailable() && import('./panel').catch(() => {})),
})

frame.corner.add({
  name: 'concierge',
  order: 3,
  view: () =>
    isAvailable()
      ? html`<button
          class="btn quiet concierge-button"
          title=${`${t('Concierge')} (${shortcutText('k')})`}
          aria-label=${state.view === 'grid' ? `${t('Concierge')} ${shortcutText('k')}` : t('Concierge')}
          @click=${alternarConcierge}
        >${icon('sparkles')}<span>Concierge</span> ${state.view === 'grid' ? html`<kbd>${shortcutText('k')}</kbd>` : nothing}</button>`
      : nothing,
})

// On a phone, the bar of an open thread has no room for the button.
threadActions.add({
  name: 'concierge',
  order: 12,
  icon: 'sparkles',
  label: 'Concierge',
  act: alternarConcierge,
  when: () => isAvailable() && isPhone(),
})

openChatFoot.add({
  name: 'concierge',
  view: () =>
    isAvailable()
      ? html`<button class="minor empty concierge-intro" @click=${alternarConcierge}>
          ${icon('sparkles')}
          O Concierge ajuda você a usar o Velmora: responde dúvidas, pesquisa nas suas threads e executa tarefas por você. Clique para chamar.
        </button>`
      : nothing,
})

shortcuts.add({
  name: 'concierge',
  key: 'k',
  when: () => isAvailable() && !document.querySelector('.app[inert]'),
  act: alternarConcierge,
})

aiModes.add({ name: 'concierge', order: 30, label: 'Concierge' })
