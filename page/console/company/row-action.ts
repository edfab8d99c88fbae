import { icon } from '../../kernel/icon'
import { html } from '../../kernel/markup'

/** A button at the end of a row, named for those who don't see which row it is. */
export const rowAction = (symbol: string, label: string, of: string, act: () => unknown, look = '') =>
  html`<button class="icon ${look}" title=${label} aria-label=${`${label}: ${of}`} @click=${act}>${icon(symbol)}</button>`
