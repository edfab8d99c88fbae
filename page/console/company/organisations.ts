import './organisations.css'
import { createOrganisation, type Organisation } from '../../../common/console/organisations'
import { runOrAlert } from '../../account/source'
import { showAlert } from '../../kernel/dialog'
import { icon, rowAction } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing } from '../../kernel/markup'
import { coopToast } from '../../kernel/toast'
import { openOrganisationApps } from '../system/task-apps'
import { sendChange } from './change'
import { focusedOrganisation, organisations, visibleOrganisations } from './lists'
import { loadMembers } from './members'
import { membersView } from './members-view'
import { openOrganisation } from './organisation-panel'
import { isOpen } from './panel'
import { nameCell } from './person'
import { organisationChoice, profiles } from './profiles'
import { seesPlatform } from './role'
import { tabWithParts } from './tab-with-parts'
import { longTable } from './table'
import { consoleTabs } from './tabs'

const adminCreateOrg = async (event: Event) => {
  const field = (event.currentTarget as HTMLFormElement).querySelector('input')!
  const name = field.value.trim()
  if (!name) return showAlert(t('Digite o nome da empresa.'))
  if (!(await runOrAlert(() => sendChange(createOrganisation, { name })))) return
  if (field.value.trim() === name) field.value = ''
  // In a long list, its row is out of sight, and people would create it again.
  coopToast(t('Empresa "{nome}" criada. Ela está no fim da lista.', { nome: name }))
  await organisations.load()
}

const newOrganisation = () => html`<form class="wraps console-bar" @submit=${adminCreateOrg}>
  <input class="field" id="newOrgName" maxlength="120" autocomplete="off" placeholder="Nome da empresa" aria-label="Nome da empresa" />
  <button class="btn go">${icon('plus')}Criar empresa</button>
</form>`

const row = (organisation: Organisation) => {
  const { orgId, name, members, adminUid } = organisation
  return html`<tr class=${isOpen(orgId) ? 'on' : ''}>
    <td>${nameCell('', name, orgId, () => openOrganisation(organisation))}</td>
    <td class="count">${members} <span class="faint">membro(s)</span></td>
    <td class="status"><span class="state ${adminUid ? '' : 'waits'}">${adminUid ? t('com admin') : t('sem admin')}</span></td>
    <td class="tools"><span class="member-tools">
      ${rowAction('users', t('Membros'), name, () => openOrganisation(organisation))}
      ${seesPlatform() ? rowAction('gauge', t('Editar teto'), name, () => openOrganisation(organisation, 'teto')) : nothing}
      ${rowAction('plug', t('Integrações'), name, () => openOrganisation(organisation, 'integracoes'))}
      ${rowAction('network', t('Apps /task'), name, () => openOrganisationApps(organisation))}
    </span></td>
  </tr>`
}

const listView = (bar: unknown) => {
  const all = visibleOrganisations()
  return html`<header class="row console-head">
      <h2>Organização</h2>
      ${bar}
      <p>${
        seesPlatform()
          ? html`O teto é o limite máximo que o admin da empresa poderá repartir entre os membros. Use <b>Membros</b>
              para adicionar e remover pessoas, ou para ver a plataforma pelos olhos delas.`
          : html`Sua empresa. Use <b>Membros</b> para convidar novas pessoas por e-mail e gerenciar quem já está dentro.`
      }</p>
    </header>
    ${seesPlatform() ? newOrganisation() : nothing}
    ${organisations.view(
      () => html`<div class="console-card">
        ${longTable(
          'organisations',
          html`<th>Empresa</th><th class="count">Membros</th><th class="status">Admin</th><th class="tools"></th>`,
          all,
          ({ orgId }) => orgId,
          row,
          t('Nenhuma empresa ainda.'),
        )}
      </div>`,
    )}`
}

/** Shows the people of one organisation. */
const peopleView = (bar: unknown) =>
  organisations.view(() => {
    const orgId = focusedOrganisation()
    return orgId
      ? membersView(orgId, t('Usuários desta empresa.'), [organisationChoice(loadMembers), bar])
      : html`<header class="row console-head"><h2>Membros e acessos</h2>${bar}</header>
          <p class="console-card console-empty">Nenhuma empresa ainda.</p>`
  })

const parts = tabWithParts('organisationPart', {
  empresas: { label: 'Empresas', enter: organisations.load, view: listView },
  usuarios: { label: 'Usuários', enter: () => Promise.all([organisations.load(), loadMembers()]), view: peopleView },
  perfis: profiles,
})

consoleTabs.add({
  name: 'empresas',
  label: 'Organização',
  icon: 'building-2',
  order: 40,
  ...parts,
})
