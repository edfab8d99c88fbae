import './person.css'
import { t } from '../../kernel/language'
import { html } from '../../kernel/markup'
import { coopInitials } from '../../kernel/person'
import { papelLabel } from './role'

/** One person always has the same colour. */
const hueOf = (text: string) => {
  let hue = 0
  for (let at = 0; at < text.length; at++) hue = (hue * 31 + text.charCodeAt(at)) % 360
  return hue
}

/** A person's initials in a circle, from their name or address. */
export const avatarIniciais = (who: string) => {
  const text = who.trim() || '?'
  return html`<span class="who-badge" style="--who: hsl(${hueOf(text)} 52% 46%)" aria-hidden="true">${coopInitials(text)}</span>`
}

export const ROLE_COLORS: Record<string, string> = {
  superadmin: '#d93b3b',
  orgadmin: '#7c6ff7',
  member: '#2fa36b',
  domestic: '#7d7f99',
}

export const tagPapel = (role: string) =>
  html`<span class="role-tag" style="--role: ${ROLE_COLORS[role] ?? ROLE_COLORS.domestic}">${t(papelLabel(role))}</span>`
