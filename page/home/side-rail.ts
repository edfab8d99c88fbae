import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html } from '../kernel/markup'
import { side, toggleSide } from './side-state'

/** Folds the sidebar to a rail of icons. The style reads the button's state. */
export const railToggle = () => {
  const title = side.rail ? t('Expandir a barra lateral') : t('Recolher a barra lateral')
  return html`<button class="icon rail-toggle" title=${title} aria-label=${title} aria-expanded=${!side.rail} @click=${() => toggleSide('rail')}>
    ${icon(side.rail ? 'panel-left-open' : 'panel-left-close')}
  </button>`
}
