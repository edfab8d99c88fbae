import './used-skills.css'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import { SKILLS_BUILTIN } from './catalogue'

/** A skill's name in the person's language. Those of built-in skills are stored in Portuguese. */
export const skillName = (name: string) => (SKILLS_BUILTIN.some(({ nome }) => nome === name) ? t(name) : name)

/** Lists the skills that an answer followed. */
export const skillsSelo = (names: string[] = []) =>
  names.length
    ? html`<p class="fine row skills-seal">${icon('wand-sparkles')}skills ativas: ${names.map(
        name => html`<span class="chip">${skillName(name)}</span>`,
      )}</p>`
    : nothing
