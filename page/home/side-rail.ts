import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'
import './side-state'
import { state } from '../kernel/state'

const toggleSidebar = () => {
  state.side.rail = !state.side.rail
  redraw()
}

/** Folds the sidebar to a rail of icons. The style reads the button's state. */
export const railToggle = () => {
  const title = state.side.rail ? t('Expandir a barra lateral') : t('Recolher a barra lateral')
  return html`<button class="icon rail-toggle" title=${title} aria-label=${title} aria-expanded=${!state.side.rail} @click=${toggleSidebar}>
    ${icon(state.side.rail ? 'panel-left-open' : 'panel-left-close')}
  </button>`
}
