import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html } from '../kernel/markup'
import type { Thread } from './thread'

/*
 * Names, colours and photos of other people come from their devices. These are the gates that they pass before they
 * stand in a style or an address.
 */

/** A colour as given, in lower case, or empty text. */
export const coopSafeColor = (value: unknown): string => {
  const text = typeof value === 'string' ? value.trim().toLowerCase() : ''
  return /^(#[0-9a-f]{3,8}|(rgb|hsl)a?\([\d.,%\s]+\)|[a-z]{3,20})$/.test(text) ? text : ''
}

/** A photo's web address, or null. */
export const coopSafeUrl = (value: unknown): string | null => {
  const text = typeof value === 'string' ? value.trim() : ''
  return /^(https?:)?\/\/[^'"\\<>]*$/i.test(text) ? text : null
}

export const coopInitials = (name?: string) => (name ? name.trim().slice(0, 2).toUpperCase() : '?')

type Member = NonNullable<Thread['coopMembers']>[number]

const face = (member: Member) => {
  const name = member.name || t('Participante')
  const away = member.online === false
  const photo = coopSafeUrl(member.avatar)
  return html`<span
    class="face ${away ? 'away' : ''}"
    title=${away ? t('{nome} (desconectado)', { nome: name }) : name}
    style=${photo ? `background-image: url("${photo}")` : `background-color: ${coopSafeColor(member.color) || 'var(--accent)'}`}
  >${photo ? '' : coopInitials(member.name)}</span>`
}

/** Who works on the thread together, as they were when the room was last open. */
export const coopMembers = (thread: Thread) => {
  const members = Array.isArray(thread.coopMembers) ? thread.coopMembers : []
  if (!members.length) {
    return thread.coopRoom ? html`<span class="stack" title="Thread colaborativa (co-op)">${icon('users')}</span>` : ''
  }
  const more = members.length - 3
  return html`<span class="stack" title="Thread colaborativa">
    ${members.slice(0, 3).map(face)}
    ${more > 0 ? html`<span class="face" title=${t('mais {n}', { n: more })}>+${more}</span>` : ''}
  </span>`
}
