import './members.css'
import type { InviteEntry, MemberEntry } from '../../../common/console/people'
import { ROLES, type Role } from '../../../common/invites'
import { bound, option } from '../../kernel/fields'
import { icon, rowAction } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing } from '../../kernel/markup'
import { adminCopiarConvite, adminRevogarConvite, openInvitation } from './invitation'
import { openInvitePanel } from './invite-panel'
import { invites, members } from './lists'
import { adminSetRole, adminToggleDisable, mayChange } from './member-changes'
import { type MemberTab, openMember } from './member-panel'
import { filterMembers, memberFilter } from './members'
import { isOpen } from './panel'
import { nameCell, roleOptions, tagPapel } from './person'
import { seesPlatform } from './role'
import { longTable } from './table'

const pendingRow = (invite: InviteEntry) => {
  const { code, email, role } = invite
  return html`<tr class="pending ${isOpen(code) ? 'on' : ''}">
    <td>${nameCell(email!, email!, t('ainda não entrou'), () => openInvitation(invite))}</td>
    <td class="role">${tagPapel(role)}</td>
    <td class="status"><span class="state waits">convite pendente</span></td>
    <td class="usage number faint">—</td>
    ${seesPlatform() ? html`<td class="onboarding faint">—</td>` : nothing}
    <td class="tools"><span class="member-tools">
      ${rowAction('copy', t('Copiar código'), email!, () => adminCopiarConvite(invite))}
      ${rowAction('x', t('Cancelar convite'), email!, () => adminRevogarConvite(invite), 'ends')}
    </span></td>
  </tr>`
}

/** The role lists in which somebody is moving with the arrow keys. They only give the role at which the person stops. */
const listsInKeyboardUse = new WeakSet<EventTarget>()

const roleChoice = (member: MemberEntry) => {
  const roles = ROLES.filter(role => role !== 'superadmin' || seesPlatform())
  const applyChoice = ({ currentTarget }: Event) => {
    const { value } = currentTarget as HTMLSelectElement
    if (!listsInKeyboardUse.has(currentTarget!) && value !== member.role) void adminSetRole(member, value as Role)
  }
  const endKeyboardUse = (event: Event) => {
    if (listsInKeyboardUse.delete(event.currentTarget!)) applyChoice(event)
  }
  const onKeydown = (event: KeyboardEvent) => {
    // Both keys open the list, which then only reports the final choice.
    if (event.key === 'Enter' || event.key === ' ') endKeyboardUse(event)
    else listsInKeyboardUse.add(event.currentTarget!)
  }
  return html`<span class="choice">
    <select
      title="Mudar papel"
      aria-label=${t('Perfil de {nome}', { nome: member.name || member.email })}
      @keydown=${onKeydown}
      @pointerdown=${endKeyboardUse}
      @blur=${endKeyboardUse}
      @change=${applyChoice}
    >
      ${roleOptions(roles, member.role)}
    </select>
    ${icon('chevron-down')}
  </span>`
}

const mark = (done: boolean, title: string) =>
  html`<span class="fine done-mark ${done ? 'yes' : ''}" title=${title}>${done ? '✓' : '–'}</span>`

const memberRow = (member: MemberEntry) => {
  const { uid, name, email, disabled, usageToday, onboarded, toured } = member
  const mayEdit = mayChange(member)
  const displayName = name || email || uid
  const open = (tab: MemberTab) => () => openMember(member, tab)
  // An organisation's admin sees the SuperAdmins in the list, but can't open them.
  const mayOpen = mayEdit || seesPlatform()
  return html`<tr class="${disabled ? 'off' : ''} ${isOpen(uid) ? 'on' : ''}">
    <td>${nameCell(displayName, name || t('(sem nome)'), email || `${uid.slice(0, 12)}…`, mayOpen ? open('uso') : undefined)}</td>
    <td class="role">${mayEdit ? roleChoice(member) : tagPapel(member.role)}</td>
    <td class="status"><span class="state ${disabled ? 'off' : ''}">${disabled ? t('desativado') : t('ativo')}</span></td>
    <td class="usage number">${usageToday} <span class="faint">hoje</span></td>
    ${
      seesPlatform()
        ? html`<td class="onboarding">${mark(onboarded, t('Concluiu o wizard'))}${mark(toured, t('Fez o tour guiado'))}</td>`
        : nothing
    }
    <td class="tools"><span class="member-tools">
      ${mayOpen ? rowAction('chart-column', t('Uso'), displayName, open('uso')) : nothing}
      ${mayEdit ? [rowAction('gauge', t('Cotas'), displayName, open('cotas')), rowAction('plug', t('Integrações'), displayName, open('integracoes'))] : nothing}
      ${seesPlatform() ? rowAction('clipboard-list', t('Onboarding'), displayName, open('onboarding')) : nothing}
      ${
        mayEdit
          ? rowAction(
              disabled ? 'user-check' : 'user-x',
              disabled ? t('Reativar') : t('Desativar'),
              displayName,
              () => adminToggleDisable(member, !disabled),
              disabled ? '' : 'ends',
            )
          : nothing
      }
    </span></td>
  </tr>`
}

const filterBar = (orgId: string | null) => {
  const { papel, status } = memberFilter
  return html`<div class="wraps console-bar members-bar">
    <label class="row search">
      ${icon('search')}
      <input
        id="mbBusca"
        type="search"
        autocomplete="off"
        spellcheck="false"
        placeholder="Buscar por nome ou e-mail"
        aria-label="Buscar por nome ou e-mail"
        ${bound(memberFilter, 'termo')}
      />
    </label>
    <select class="field" aria-label="Perfil" ${bound(memberFilter, 'papel')}>
      ${option(papel, 'todos', t('Todos os perfis'))} ${roleOptions(ROLES, papel)}
    </select>
    <select class="field" aria-label="Status" ${bound(memberFilter, 'status')}>
      ${option(status, 'todos', t('Todos os status'))} ${option(status, 'ativo', t('Ativos'))}
      ${option(status, 'desativado', t('Desativados'))}
    </select>
    <button class="btn go" title="Convidar membro" @click=${() => openInvitePanel(orgId)}>
      ${icon('user-plus')}<span>Convidar membro</span>
    </button>
  </div>`
}

/** The list of all people, or of one organisation's. `about` describes them; `switcher` leads to the other parts of the tab. */
export const membersView = (orgId: string | null, about: string, switcher: unknown) => {
  const shown = filterMembers(members.value ?? [], invites.value ?? [], memberFilter, orgId)
  return html`<header class="row console-head">
      <h2>Membros e acessos</h2>
      <span class="muted" role="status">${members.value ? t('{n} pessoa(s)', { n: shown.length }) : nothing}</span>
      ${switcher}
      <p>${about} Você não pode alterar a própria conta.</p>
    </header>
    ${members.view(
      () => html`${filterBar(orgId)}
        <div class="console-card">
          ${longTable(
            'members',
            html`<th>Usuário</th><th class="role">Perfil</th><th class="status">Status</th><th class="usage number">Uso</th>
              ${seesPlatform() ? html`<th class="onboarding">Onboarding</th>` : nothing}
              <th class="tools"></th>`,
            shown,
            one => ('uid' in one ? one.uid : one.code),
            one => ('uid' in one ? memberRow(one) : pendingRow(one)),
            t('Ninguém encontrado com esse filtro.'),
          )}
        </div>`,
    )}`
}
