import { piecesOf } from '../../common/change'
import { longText } from '../kernel/long-text'
import { html } from '../kernel/markup'

/** A proposed change to a file, as a diff. */
export const changeView = (change: string) =>
  html`<pre class="change scroller" tabindex="0" dir="ltr">${piecesOf(change).map(
    ({ kind, text }) => html`<span class=${kind}>${longText(text)}</span>`,
  )}</pre>`
