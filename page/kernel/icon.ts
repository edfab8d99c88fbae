import drawings from 'virtual:icons'
import { html } from 'lit-html'
import { unsafeSVG } from 'lit-html/directives/unsafe-svg.js'
import { iconeLucide } from './icon-names'

/** Draws an icon of the set by its name. `look` adds classes; `ic-spin` turns it. */
export const icon = (name: string, look = '') =>
  html`<svg class="lucide ${look}" viewBox="0 0 24 24" aria-hidden="true">${unsafeSVG(drawings[iconeLucide(name)] ?? '')}</svg>`

/** The same as text, for rich text that the chat's renderers write. */
export const iconText = (name: string, look = '') =>
  `<svg class="lucide ${look}" viewBox="0 0 24 24" aria-hidden="true">${drawings[iconeLucide(name)] ?? ''}</svg>`
