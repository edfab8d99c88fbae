import './person.css'
import type { Role } from '../../../common/invites'
import { option } from '../../kernel/fields'
import { html } from '../../kernel/markup'
import { coopInitials } from '../../kernel/person'
import { papelLabel } from './role'

/** The hue of a person's badge, always the same for the same text. */
const hueOf = (text: string) => {
  let hue = 0
  for (let at = 0; at < text.length; at++) hue = (hue * 31 + text.charCodeAt(at)) % 360
  return hue
}

/** A person's initials in a circle, from their name or address. */
export const avatarIniciais = (who: string) => {
  const text = who.trim() || '?'
  return html`<span class="face who-badge" style="--who: hsl(${hueOf(text)} 52% 46%)" data-initials=${coopInitials(text)} aria-hidden="true"></span>`
}

/** The first cell of a row: a person with a badge, or a record without one (''). A click runs `open`. */
export const nameCell = (badge: string, name: string, note?: string, open?: () => unknown) => {
  const text = html`${badge && avatarIniciais(badge)}<span><b class="cut">${name}</b><small class="cut">${note}</small></span>`
  return open
    ? html`<button class="row member" @click=${open}>${text}</button>`
    : html`<span class="row member">${text}</span>`
}

export const ROLE_COLORS: Record<string, string> = {
  superadmin: '#d93b3b',
  orgadmin: '#7c6ff7',
  member: '#2fa36b',
  domestic: '#7d7f99',
}

export const roleOptions = (roles: readonly Role[], selected: string) =>
  roles.map(role => option(selected, role, papelLabel(role)))

export const tagPapel = (role: string) =>
  html`<span class="chip role-tag" style="--role: ${ROLE_COLORS[role] ?? ROLE_COLORS.domestic}">${papelLabel(role)}</span>`
