import './invites.css'
import { keyed } from 'lit-html/directives/keyed.js'
import { createInvite, type InviteEntry } from '../../../common/console/people'
import type { Role } from '../../../common/invites'
import { runOrAlert } from '../../account/source'
import { showAlert } from '../../kernel/dialog'
import { bound, option } from '../../kernel/fields'
import { icon, wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing } from '../../kernel/markup'
import { ownState } from '../../kernel/state'
import { sendChange } from './change'
import { setActive } from './invitation'
import { focusedOrganisation, invites, organisationName, organisations } from './lists'
import { organisationOptions } from './organisation-choice'
import { nameCell } from './person'
import { isVisible, papelLabel, seesPlatform } from './role'
import { longTable } from './table'
import { consoleTabs } from './tabs'

/** The fields of the form for a new code. */
const draft = ownState('newInvite', () => ({ code: '', role: 'domestic' as Role, orgId: null as string | null }))

const CHOICES = { domestic: 'Doméstico (pessoal)', orgadmin: 'Admin de empresa', member: 'Membro de empresa' }

const adminCreateInvite = async () => {
  const code = draft.code.trim().toUpperCase()
  if (!code) return showAlert(t('Digite um código.'))
  const needsOrganisation = seesPlatform() && draft.role !== 'domestic'
  const orgId = needsOrganisation ? (draft.orgId ?? focusedOrganisation()) : null
  if (needsOrganisation && !orgId) return showAlert(t('Crie uma empresa antes (aba Organização).'))
  const body = seesPlatform() ? { code, role: draft.role, orgId } : { code }
  if (!(await runOrAlert(() => sendChange(createInvite, body)))) return
  if (draft.code.trim().toUpperCase() === code) draft.code = ''
  await invites.load()
}

const form = () => html`<form class="wraps console-bar" @submit=${adminCreateInvite}>
    <input
      class="field code"
      id="newInviteCode"
      maxlength="64"
      autocomplete="off"
      spellcheck="false"
      placeholder="NOVO-CODIGO"
      aria-label="Código"
      ${bound(draft, 'code')}
    />
    ${
      seesPlatform()
        ? html`<select class="field" id="newInviteRole" aria-label="Papel" ${bound(draft, 'role')}>
              ${Object.entries(CHOICES).map(([role, label]) => option(draft.role, role, t(label)))}
            </select>
            ${
              draft.role === 'domestic'
                ? nothing
                : html`<select class="field" id="newInviteOrg" aria-label="Empresa" ${bound(draft, 'orgId')}>
                    ${organisationOptions(draft.orgId ?? focusedOrganisation())}
                  </select>`
            }`
        : nothing
    }
    <button class="btn go">${icon('plus')}${seesPlatform() ? t('Criar convite') : t('Convidar membro')}</button>
  </form>`

/** Whether a code is used up: those for one address or for admins only work once. */
const isUsed = ({ role, uses, email }: InviteEntry) => uses > 0 && (!!email || role === 'orgadmin')

const status = (invite: InviteEntry) => {
  if (!invite.active) return html`<span class="state off">revogado</span>`
  return isUsed(invite) ? html`<span class="state used">usado</span>` : html`<span class="state">ativo</span>`
}

const row = (invite: InviteEntry) => {
  const { code, role, orgId, uses, active, email } = invite
  return html`<tr class=${active ? '' : 'off'}>
    <td>${nameCell('', code, email)}</td>
    <td class="role muted">${papelLabel(role)}</td>
    <td class="company"><span class="cut">${orgId ? organisationName(orgId) : '—'}</span></td>
    <td class="usage">${uses} <span class="faint">uso(s)</span></td>
    <td class="status">${status(invite)}</td>
    <td class="does">
      ${
        // Two buttons, or the second click of a double click would undo the first.
        keyed(
          active,
          wordButton(
            active ? t('Revogar') : t('Reativar'),
            () => setActive(invite, !active),
            `small quiet ${active ? 'ends' : ''}`,
          ),
        )
      }
    </td>
  </tr>`
}

consoleTabs.add({
  name: 'convites',
  label: 'Convites',
  icon: 'ticket',
  order: 20,
  enter: () => Promise.all([organisations.load(), invites.load()]),
  view() {
    const shown = (invites.value ?? []).filter(isVisible)
    return html`<header class="row console-head">
        <h2>Convites</h2>
        <p>
          Só quem tem um código ativo consegue criar conta. O papel e a empresa são aplicados no cadastro.
          ${seesPlatform() ? nothing : html`O convite entra automaticamente como <b>membro da sua empresa</b>.`}
        </p>
      </header>
      ${invites.view(
        () => html`${form()}
          <div class="console-card">${longTable('codes', html`<th>Código</th><th class="role">Papel</th><th class="company">Empresa</th><th class="usage">Usos</th><th class="status">Status</th><th class="does"></th>`, shown, ({ code }) => code, row, t('Nenhum convite ainda.'))}</div>`,
      )}`
  },
})
