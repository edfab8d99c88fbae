import { repeat } from 'lit-html/directives/repeat.js'
import type { MemberEntry } from '../../../common/console/people'
import type { Role } from '../../../common/invites'
import { bound } from '../../kernel/fields'
import { wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { longRows } from '../../kernel/long-lists'
import { html, nothing, redraw } from '../../kernel/markup'
import { searchable } from '../../kernel/text'
import { members, organisationAndEmail } from './lists'
import { adminSetRole, giveRole, mayChange } from './member-changes'
import { memberName } from './members'
import { nameCell } from './person'
import { papelLabel, seesPlatform } from './role'

/** The most accounts that a search shows. */
const MAX_FOUND = 6

const person = (member: MemberEntry, note: string, beside: unknown = nothing) => html`<tr>
  <td>${nameCell(member.name || member.email || member.uid, memberName(member), note)}</td>
  <td class="does">${beside}</td>
</tr>`

/** The people of an organisation. A SuperAdmin can also add existing accounts. */
export const organisationPeople = (orgId: string) => {
  const search = { wanted: '' }

  const addButton = (role: Role, member: MemberEntry, label: string, text: string) => {
    const giveRoleHere = async () => {
      const { wanted } = search
      if ((await giveRole(member, role, orgId)) && search.wanted === wanted) search.wanted = ''
      redraw()
    }
    return html`<button class="btn small" type="button" title=${label} aria-label=${label} @click=${giveRoleHere}>${text}</button>`
  }

  const searchResults = (all: MemberEntry[]) => {
    const term = searchable(search.wanted.trim())
    if (!term) return nothing
    const found = all.filter(
      ({ role, orgId: theirs, name, email }) =>
        role !== 'superadmin' && theirs !== orgId && searchable(`${name}\n${email}`).includes(term),
    )
    if (!found.length) return html`<p class="muted">(nenhuma conta disponível)</p>`
    return html`<table class="console-table long-table people"><tbody>
      ${repeat(
        found.slice(0, MAX_FOUND),
        ({ uid }) => uid,
        member =>
          person(
            member,
            organisationAndEmail(member),
            html`${addButton('member', member, t('Adicionar como membro'), t('Membro'))}
            ${addButton('orgadmin', member, t('Adicionar como admin'), t('Admin'))}`,
          ),
      )}
    </tbody></table>`
  }

  const addAccountForm = (all: MemberEntry[]) => html`<div class="console-fields add-account">
    <label>
      <span>Adicionar uma conta que já existe</span>
      <input
        class="field"
        type="search"
        autocomplete="off"
        spellcheck="false"
        placeholder="Buscar por nome ou e-mail"
        ${bound(search, 'wanted')}
      />
    </label>
    ${searchResults(all)}
  </div>`

  const memberRow = (member: MemberEntry) =>
    member.role === 'superadmin'
      ? person(member, t('suporte — em todas as empresas'))
      : person(
          member,
          papelLabel(member.role),
          mayChange(member)
            ? wordButton(t('Remover'), () => adminSetRole(member, 'domestic'), 'small quiet ends')
            : nothing,
        )

  return () =>
    members.view(all => {
      const people = all.filter(one => one.orgId === orgId || one.role === 'superadmin')
      return html`${seesPlatform() ? addAccountForm(all) : nothing}
        <table class="console-table long-table people">${longRows(people, ({ uid }) => uid, memberRow)}</table>
        ${people.length ? nothing : html`<p class="muted">Nenhum membro ainda.</p>`}
        <p>
          Para convidar alguém que ainda não tem conta, use a aba <b>Usuários → Convidar membro</b>, onde dá para mandar vários e-mails de uma vez.
        </p>`
    })
}
