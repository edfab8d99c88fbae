import './side.css'
import { frame } from '../kernel/frame'
import { type IconName, icon, iconButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html } from '../kernel/markup'
import { state } from '../kernel/state'
import { continueThread } from '../threads/open'
import { foldersSection } from './folders'
import { shownFilter, type ThreadFilter } from './grid'
import { setFilter } from './grid-filter'
import { activitiesSection } from './side-activities'
import { side, toggleSide } from './side-state'
import { threadStats } from './thread-stats'

/** Folds the sidebar to a rail of icons. The style reads the button's state. */
const railToggle = () => {
  const title = side.rail ? t('Expandir a barra lateral') : t('Recolher a barra lateral')
  const picture = side.rail ? 'panel-left-open' : 'panel-left-close'
  return iconButton(picture, title, () => toggleSide('rail'), { look: 'rail-toggle', expanded: !side.rail })
}

const submenu = () => html`<div id="threadSubmenu">
  ${threadStats().recent.map(
    ({ id, title }) => html`<button
      class="nav sub ${id === state.activeThreadId ? 'on' : ''}"
      aria-current=${id === state.activeThreadId}
      title=${title}
      @click=${() => continueThread(id)}
    ><span class="cut">${title}</span></button>`,
  )}
</div>`

const filterItem = (filter: Exclude<ThreadFilter, 'folder'>, picture: IconName, name: string, count?: number) => {
  const on = state.view === 'grid' && shownFilter() === filter
  const show = () => {
    if (filter === 'active') side.submenuOpen = false
    setFilter(filter)
  }
  return html`<button class="nav ${on ? 'on' : ''}" aria-current=${on} @click=${show}>
    ${icon(picture)}<span class="cut">${t(name)}</span>${count ? html`<small>${count}</small>` : ''}
  </button>`
}

const threadsItem = () =>
  html`<div class="threads-item" id="threadsNavItem">
      ${filterItem('active', 'messages-square', 'Threads')}
      <button
        class="icon ${side.submenuOpen ? 'open' : ''}"
        id="submenuArrow"
        title="Threads recentes"
        aria-label="Threads recentes"
        aria-expanded=${side.submenuOpen}
        @click=${() => toggleSide('submenuOpen')}
      >${icon('chevron-down')}</button>
    </div>
    ${side.submenuOpen ? submenu() : ''}`

const threads = () => html`
  ${threadsItem()} ${filterItem('favorites', 'heart', 'Favoritos', threadStats().favorites)}
  ${filterItem('tags', 'tag', 'Tags')} ${filterItem('archived', 'archive', 'Arquivados')}`

frame.side.add(
  { name: 'rail', order: -10, view: railToggle },
  { name: 'threads', order: 0, view: threads },
  { name: 'folders', order: 20, view: foldersSection },
  { name: 'activities', order: 40, view: activitiesSection },
)
