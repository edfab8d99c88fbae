import './search-field.css'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html } from '../kernel/markup'
import { newMenu } from '../kernel/menu'
import { shortcuts, shortcutText } from '../kernel/shortcuts'
import { accountState, state } from '../kernel/state'
import { focusFirstCard } from './card-keys'
import { handleSearch } from './grid-filter'
import { prepareSearch, SEARCH_SCOPES, type SearchScope } from './search'

declare module '../kernel/state' {
  interface State {
    /**
     * Whether the search field is in a floating panel, and not in the grid's top bar. The panel opens over a thread, and stays
     * while the grid shows the results.
     */
    searchFloats: boolean
  }
}
accountState(() => ({ searchFloats: false }))

const menu = newMenu('#searchBar')

const field = () => document.querySelector<HTMLInputElement>('#searchInput')

const pickSearchScope = (scope: SearchScope) => {
  state.searchScope = scope
  state.currentTag = ''
  menu.toggle(false)
  field()?.focus()
}

shortcuts.add({
  name: 'search',
  key: 'f',
  when() {
    const input = field()
    // Pressed again in the field, the keys open the browser's own search. While a dialog is open, the field can't be used.
    const isFree = !!input && input !== document.activeElement && !input.closest('[inert]')
    return isFree && !document.querySelector('dialog[open]')
  },
  act: () => field()!.select(),
})

/** The search field, with the menu of where to search. */
export const searchField = () => {
  const scope = SEARCH_SCOPES.find(one => one.id === state.searchScope)!
  return html`<div class="row search" id="searchBar" role="search">
    <button
      class="minor row scope"
      title="Onde buscar"
      aria-label=${`${t('Onde buscar')}: ${t(scope.name)}`}
      aria-haspopup="true"
      aria-expanded=${menu.open}
      @click=${() => menu.toggle()}
    >${icon('search')}<span class="wide">${t(scope.name)}</span>${icon('chevron-down')}</button>
    <input
      id="searchInput"
      type="search"
      autocomplete="off"
      spellcheck="false"
      placeholder=${t(scope.hint)}
      aria-label=${t(scope.hint)}
      .value=${state.currentSearch}
      @focus=${prepareSearch}
      @input=${(event: Event) => handleSearch((event.target as HTMLInputElement).value)}
      @keydown=${focusFirstCard}
    />
    <kbd>${shortcutText('f')}</kbd>
    ${
      menu.open
        ? html`<div class="menu" id="searchScopeMenu">
            ${SEARCH_SCOPES.map(
              one => html`<button aria-pressed=${one === scope} @click=${() => pickSearchScope(one.id)}>
                ${t(one.name)}${one === scope ? icon('check') : ''}
              </button>`,
            )}
          </div>`
        : ''
    }
  </div>`
}
