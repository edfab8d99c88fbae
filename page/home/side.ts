import './side.css'
import { frame } from '../kernel/frame'
import { icon, iconButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html } from '../kernel/markup'
import { state } from '../kernel/state'
import { continueThread } from '../threads/open'
import { foldersSection } from './folders'
import { shownFilter } from './grid'
import { setFilter } from './grid-filter'
import { activitiesSection } from './side-activities'
import { side, toggleSide } from './side-state'
import { threadSummary } from './side-summary'

/** Folds the sidebar to a rail of icons. The style reads the button's state. */
const railToggle = () => {
  const title = side.rail ? t('Expandir a barra lateral') : t('Recolher a barra lateral')
  const picture = side.rail ? 'panel-left-open' : 'panel-left-close'
  return iconButton(picture, title, () => toggleSide('rail'), { look: 'rail-toggle', expanded: !side.rail })
}

const submenu = () => html`<div id="threadSubmenu">
  ${threadSummary().recent.map(
    ({ id, title }) => html`<button
      class="nav sub ${id === state.activeThreadId ? 'on' : ''}"
      aria-current=${id === state.activeThreadId}
      title=${title}
      @click=${() => continueThread(id)}
    ><span class="cut">${title}</span></button>`,
  )}
</div>`

const threadsItem = () => {
  const on = state.view === 'grid' && shownFilter() === 'active'
  return html`<div class="threads-item" id="threadsNavItem">
      <button
        class="nav ${on ? 'on' : ''}"
        aria-current=${on}
        @click=${() => {
          setFilter('active')
          toggleSide('submenuOpen', false)
        }}
      >${icon('messages-square')}<span class="cut">Threads</span></button>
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
}

const filterItem = (filter: 'favorites' | 'tags' | 'archived', picture: string, name: string, count?: number) => {
  const on = state.view === 'grid' && state.currentFilter === filter
  return html`<button class="nav ${on ? 'on' : ''}" aria-current=${on} @click=${() => setFilter(filter)}>
    ${icon(picture)}<span class="cut">${t(name)}</span>${count ? html`<small>${count}</small>` : ''}
  </button>`
}

const threads = () => html`
  ${threadsItem()} ${filterItem('favorites', 'heart', 'Favoritos', threadSummary().favorites)}
  ${filterItem('tags', 'tag', 'Tags')} ${filterItem('archived', 'archive', 'Arquivados')}`

frame.side.add(
  { name: 'rail', order: -10, view: railToggle },
  { name: 'threads', order: 0, view: threads },
  { name: 'folders', order: 20, view: foldersSection },
  { name: 'activities', order: 40, view: activitiesSection },
)
