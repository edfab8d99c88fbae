import './seal.css'
import { icon } from '../kernel/icon'
import { html, nothing } from '../kernel/markup'

/** Names the skills that something was made with. */
export const skillsSelo = (names: string[] = []) =>
  names.length
    ? html`<p class="skills-seal">${icon('wand-sparkles')}<span>skills ativas:</span> ${names.map(
        name => html`<span class="chip">${name}</span>`,
      )}</p>`
    : nothing
