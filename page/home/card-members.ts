import { coopFace } from '../chat/face'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html } from '../kernel/markup'
import type { ListedThread } from '../threads/cards'

const face = (member: NonNullable<ListedThread['coopMembers']>[number]) => {
  const name = member.name || t('Participante')
  return coopFace(member, member.online === false ? t('{nome} (desconectado)', { nome: name }) : name)
}

/** The people in the thread's room, as they were when it was last open. */
export const coopMembers = (thread: ListedThread) => {
  const members = Array.isArray(thread.coopMembers) ? thread.coopMembers : []
  if (!members.length) {
    return thread.coopRoom ? html`<span class="stack" title="Thread colaborativa (co-op)">${icon('users')}</span>` : ''
  }
  const more = members.length - 3
  return html`<span class="stack" title="Thread colaborativa">
    ${members.slice(0, 3).map(face)}
    ${more > 0 ? html`<span class="face" title=${t('mais {n}', { n: more })} data-initials="+${more}"></span>` : ''}
  </span>`
}
