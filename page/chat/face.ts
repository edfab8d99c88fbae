import './face.css'
import { html, nothing } from '../kernel/markup'
import { coopInitials, coopSafeColor, coopSafeUrl } from '../kernel/person'

interface Shown {
  name?: string
  color?: string
  avatar?: string | null
  /** False: they have gone. */
  online?: boolean
}

/** What gives an element the colour of a person, as their device wrote it. */
export const inColorOf = (color?: string) => `--who: ${coopSafeColor(color) || 'var(--accent)'}`

/** Somebody of a room in a circle: their photo, or their initials in their colour. */
export const coopFace = ({ name, color, avatar, online }: Shown, title?: string) => {
  const photo = coopSafeUrl(avatar)
  return html`<span
    class="face coop-face ${online === false ? 'offline' : ''}"
    title=${title ?? nothing}
    data-initials=${photo ? '' : coopInitials(name)}
    style="${inColorOf(color)}; ${photo ? `background-image: url('${photo}')` : ''}"
  ></span>`
}
