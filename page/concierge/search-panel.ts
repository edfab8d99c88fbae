import './search-panel.css'
import { threadActions } from '../chat/header'
import { searchField } from '../home/search-field'
import { rememberFocus } from '../kernel/focus'
import { frame, isPhone } from '../kernel/frame'
import { iconButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { shortcuts, shortcutText } from '../kernel/shortcuts'
import { state } from '../kernel/state'

/* The search for threads while one is open. On the grid, the search field is in the top bar. */

const field = () => document.querySelector<HTMLInputElement>('#searchInput')

let restoreFocus: ReturnType<typeof rememberFocus> | undefined

export const fecharBusca = () => {
  if (!state.searchFloats) return
  restoreFocus?.('.search-panel')
  state.searchFloats = false
  redraw()
}

const abrirBusca = () => {
  restoreFocus = rememberFocus()
  state.searchFloats = true
  redraw(() => field()?.select())
}

frame.float.add({
  name: 'search',
  order: 70,
  view: () =>
    state.searchFloats
      ? html`<section class="search-panel" role="dialog" aria-label="Buscar threads...">
          <div class="row">
            ${searchField()}
            ${iconButton('x', t('Fechar'), fecharBusca)}
          </div>
          <p class="faint">Digite para buscar — os resultados aparecem na grade abaixo deste painel.</p>
        </section>`
      : nothing,
})

frame.corner.add({
  name: 'search',
  // Before the button for the theme.
  order: 45,
  view() {
    if (state.view !== 'chat') return nothing
    const title = `${t('Buscar')} (${shortcutText('f')})`
    return iconButton('search', t('Buscar'), abrirBusca, { look: 'search-button', title })
  },
})

threadActions.add({
  name: 'search',
  order: 13,
  icon: 'search',
  label: 'Buscar threads...',
  act: abrirBusca,
  when: isPhone,
})

// A click on a found thread closes the panel too.
addEventListener('pointerdown', event => {
  if (!(event.target as Element).closest?.('.search-panel, .search-button, .menu')) fecharBusca()
})
addEventListener('keydown', event => {
  if (event.key === 'Escape') fecharBusca()
})
shortcuts.add({
  name: 'search-from-thread',
  key: 'f',
  // If there is a search field already, its own shortcut handles the key.
  when: () => state.view === 'chat' && !field() && !document.querySelector('dialog[open], .app[inert]'),
  act: abrirBusca,
})
