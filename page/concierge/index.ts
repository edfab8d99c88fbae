import './button.css'
import './search-panel'
import { onAccount } from '../account/lifetime'
import { edition } from '../account/settings'
import { threadActions } from '../chat/header'
import { openChatFoot } from '../home/open-chat'
import { frame, isPhone } from '../kernel/frame'
import { icon } from '../kernel/icon'
import { html, nothing } from '../kernel/markup'
import { keysOf, shortcuts } from '../kernel/shortcuts'
import { state } from '../kernel/state'
import { aiModes } from '../models/modes'
import { fecharBusca } from './search-panel'

/**
 * The program's own assistant: it answers how things are done, and does them. A start loads only the ways to it.
 */
const alternarConcierge = async () => {
  fecharBusca()
  // Why it can't be had is said for every part of the program in one place.
  const panel = await import('./panel').catch(() => undefined)
  panel?.alternarConcierge()
}

/** Without a backend nobody answers it. */
const isHere = () => !!edition.backend && !!state.currentUser

// Whoever calls it types on at once: its code comes as soon as the page has nothing else to do.
onAccount({
  name: 'concierge-code',
  order: 50,
  shown: () => void requestIdleCallback(() => isHere() && import('./panel').catch(() => {})),
})

frame.corner.add({
  name: 'concierge',
  order: 3,
  view: () =>
    isHere()
      ? html`<button
          class="btn quiet concierge-button"
          title=${`Concierge (${keysOf('k')})`}
          aria-label=${state.view === 'grid' ? `Concierge ${keysOf('k')}` : 'Concierge'}
          @click=${alternarConcierge}
        >${icon('sparkles')}<span>Concierge</span> ${state.view === 'grid' ? html`<kbd>${keysOf('k')}</kbd>` : nothing}</button>`
      : nothing,
})

// A phone has no room beside an open thread.
threadActions.add({
  name: 'concierge',
  order: 12,
  icon: 'sparkles',
  label: 'Concierge',
  act: alternarConcierge,
  when: () => isHere() && isPhone(),
})

openChatFoot.add({
  name: 'concierge',
  view: () =>
    isHere()
      ? html`<button class="minor empty concierge-intro" @click=${alternarConcierge}>
          ${icon('sparkles')}
          O Concierge ajuda você a usar o Velmora: responde dúvidas, pesquisa nas suas threads e executa tarefas por você. Clique para chamar.
        </button>`
      : nothing,
})

shortcuts.add({
  name: 'concierge',
  key: 'k',
  when: () => isHere() && !document.querySelector('.app[inert]'),
  act: alternarConcierge,
})

aiModes.add({ name: 'concierge', order: 30, label: 'Concierge' })
