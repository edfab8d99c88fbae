import { diffRuns } from '../../common/diff'
import { longText } from '../kernel/long-text'
import { html } from '../kernel/markup'

/** A proposed change to a file, as a diff. */
export const diffView = (change: string) =>
  html`<pre class="change scroller" tabindex="0" dir="ltr">${diffRuns(change).map(
    ({ kind, text }) => html`<span class=${kind}>${longText(text)}</span>`,
  )}</pre>`
