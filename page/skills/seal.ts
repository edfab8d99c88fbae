import './seal.css'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import { SKILLS_BUILTIN } from './catalogue'

/** The name of a skill as its person reads it: those of the built-in ones are kept in Portuguese. */
export const skillName = (name: string) => (SKILLS_BUILTIN.some(({ nome }) => nome === name) ? t(name) : name)

/** Names the skills that something was made with. */
export const skillsSelo = (names: string[] = []) =>
  names.length
    ? html`<p class="fine row skills-seal">${icon('wand-sparkles')}skills ativas: ${names.map(
        name => html`<span class="chip">${skillName(name)}</span>`,
      )}</p>`
    : nothing
