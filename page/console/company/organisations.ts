import './organisations.css'
import { createOrganisation, type Organisation } from '../../../common/console/organisations'
import { attempt } from '../../account/source'
import { tell } from '../../kernel/dialog'
import { icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { longRows } from '../../kernel/long-lists'
import { html, nothing, redraw } from '../../kernel/markup'
import { accountState, state } from '../../kernel/state'
import { openOrganisationApps } from '../system/task-apps'
import { change } from './change'
import { focusedOrganisation, organisations, seenOrganisations } from './lists'
import { loadMembers } from './members'
import { membersView } from './members-view'
import { openOrganisation } from './organisation-panel'
import { choiceBar, isOpen } from './panel'
import { loadProfiles, organisationChoice, profilesView } from './profiles'
import { seesPlatform } from './role'
import { rowAction } from './row-action'
import { consoleTabs } from './tabs'

declare module '../../kernel/state' {
  interface State {
    organisationPart: 'empresas' | 'usuarios' | 'perfis'
  }
}
accountState(() => ({ organisationPart: 'empresas' }))

const enter = async () => {
  await organisations.load()
  if (state.organisationPart === 'usuarios') await loadMembers()
  if (state.organisationPart === 'perfis') await loadProfiles()
}

const switcher = () =>
  choiceBar(
    [
      ['empresas', t('Empresas')],
      ['usuarios', t('Usuários')],
      ['perfis', t('Perfis e cotas')],
    ],
    state.organisationPart,
    part => {
      state.organisationPart = part
      state.consolePanel = null
      void enter()
      redraw()
    },
  )

const adminCreateOrg = async (event: Event) => {
  const field = (event.currentTarget as HTMLFormElement).querySelector('input')!
  const name = field.value.trim()
  if (!name) return tell(t('Digite o nome da empresa.'))
  if (!(await attempt(() => change(createOrganisation, { name })))) return
  if (field.value.trim() === name) field.value = ''
  await organisations.load()
}

const newOrganisation = () => html`<form class="wraps console-bar" @submit=${adminCreateOrg}>
  <input class="field" id="newOrgName" maxlength="120" autocomplete="off" placeholder="Nome da empresa" aria-label="Nome da empresa" />
  <button class="btn go">${icon('plus')}<span>Criar empresa</span></button>
</form>`

const row = (one: Organisation) => {
  const { orgId, name, members, adminUid } = one
  return html`<tr class=${isOpen(orgId) ? 'on' : ''}>
    <td>
      <button class="row member" @click=${() => openOrganisation(one)}>
        <span><b class="cut">${name}</b><small class="cut">${orgId}</small></span>
      </button>
    </td>
    <td class="count">${members} <span class="faint">membro(s)</span></td>
    <td class="status"><span class="state ${adminUid ? '' : 'waits'}">${adminUid ? t('com admin') : t('sem admin')}</span></td>
    <td class="tools"><span class="member-tools">
      ${rowAction('users', t('Membros'), name, () => openOrganisation(one))}
      ${seesPlatform() ? rowAction('gauge', t('Editar teto'), name, () => openOrganisation(one, 'teto')) : nothing}
      ${rowAction('plug', t('Integrações'), name, () => openOrganisation(one, 'integracoes'))}
      ${rowAction('network', t('Apps /task'), name, () => openOrganisationApps(one))}
    </span></td>
  </tr>`
}

const listView = () => {
  const all = seenOrganisations()
  return html`<header class="row console-head">
      <h2>Organização</h2>
      ${switcher()}
      <p>${
        seesPlatform()
          ? html`<span>O teto é o limite máximo que o admin da empresa poderá repartir entre os membros. Use</span> <b>Membros</b>
              <span>para adicionar e remover pessoas, ou para ver a plataforma pelos olhos delas.</span>`
          : html`<span>Sua empresa. Use</span> <b>Membros</b> <span>para convidar novas pessoas por e-mail e gerenciar quem já está dentro.</span>`
      }</p>
    </header>
    ${seesPlatform() ? newOrganisation() : nothing}
    ${organisations.view(
      () => html`<div class="console-card">
        <table class="console-table long-table organisations">
          <thead><tr><th>Empresa</th><th class="count">Membros</th><th class="status">Admin</th><th class="tools"></th></tr></thead>
          ${longRows(all, row)}
        </table>
        ${all.length ? nothing : html`<p class="console-empty">Nenhuma empresa ainda.</p>`}
      </div>`,
    )}`
}

consoleTabs.add({
  name: 'empresas',
  label: 'Organização',
  icon: 'building-2',
  order: 40,
  enter,
  view() {
    if (state.organisationPart === 'perfis') return profilesView(switcher())
    if (state.organisationPart === 'empresas') return listView()
    return organisations.view(() => {
      const orgId = focusedOrganisation()
      return orgId
        ? membersView(orgId, t('Usuários desta empresa.'), [organisationChoice(loadMembers), switcher()])
        : html`<header class="row console-head"><h2>Membros e acessos</h2>${switcher()}</header>
            <p class="console-card console-empty">Nenhuma empresa ainda.</p>`
    })
  },
})
