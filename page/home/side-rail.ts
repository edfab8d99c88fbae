import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html } from '../kernel/markup'
import { state } from '../kernel/state'
import { toggleSide } from './side-state'

/** Folds the sidebar to a rail of icons. The style reads the button's state. */
export const railToggle = () => {
  const title = state.side.rail ? t('Expandir a barra lateral') : t('Recolher a barra lateral')
  return html`<button class="icon rail-toggle" title=${title} aria-label=${title} aria-expanded=${!state.side.rail} @click=${() => toggleSide('rail')}>
    ${icon(state.side.rail ? 'panel-left-open' : 'panel-left-close')}
  </button>`
}
