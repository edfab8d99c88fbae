import './face.css'
import { html, nothing } from '../kernel/markup'
import { coopInitials, coopSafeColor, coopSafeUrl } from '../kernel/person'

interface Person {
  name?: string
  color?: string
  avatar?: string | null
  /** False once the person has left. */
  online?: boolean
}

/** The style for an element in a person's colour. Their own device sent that colour, so it is checked. */
export const inColorOf = (color?: string) => `--who: ${coopSafeColor(color) || 'var(--accent)'}`

/** A person of a room, as a circle with their photo, or with their initials in their colour. */
export const coopFace = ({ name, color, avatar, online }: Person, title?: string) => {
  const photo = coopSafeUrl(avatar)
  return html`<span
    class="face coop-face ${online === false ? 'offline' : ''}"
    title=${title ?? nothing}
    data-initials=${photo ? '' : coopInitials(name)}
    style="${inColorOf(color)}; ${photo ? `background-image: url('${photo}')` : ''}"
  ></span>`
}
