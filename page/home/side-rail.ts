import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, redraw } from '../kernel/markup'

let rail = false

const toggleSidebar = () => {
  rail = !rail
  redraw()
}

/** Folds the sidebar to a rail of icons. The style reads the button's state. */
export const railToggle = () => {
  const title = rail ? t('Expandir a barra lateral') : t('Recolher a barra lateral')
  return html`<button class="icon rail-toggle" title=${title} aria-label=${title} aria-expanded=${!rail} @click=${toggleSidebar}>
    ${icon(rail ? 'panel-left-open' : 'panel-left-close')}
  </button>`
}
