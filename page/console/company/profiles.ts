import './profiles.css'
import type { Grants, Switches } from '../../../common/access'
import { applyChanges, changedFields } from '../../../common/concurrent-edits'
import { type RoleProfiles, saveRoleProfile } from '../../../common/console/organisations'
import type { Role } from '../../../common/invites'
import { bound } from '../../kernel/fields'
import { icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing, redraw } from '../../kernel/markup'
import { ownState } from '../../kernel/state'
import { sendChange } from './change'
import { chosenOrganisation, focusedOrganisation, limitsOf, organisations, visibleOrganisations } from './lists'
import { organisationOptions } from './organisation-choice'
import { quotaForm } from './quotas'
import { lastingEdit, savingLine } from './record-edit'
import { papelLabel, seesPlatform } from './role'
import { exceptionsForm } from './switches'

const open = ownState('openProfile', () => ({ role: 'member' as Role }))

/** The roles within an organisation, for which it can set limits. */
const ROLES_WITH_PROFILE: Role[] = ['orgadmin', 'member']

const loadProfiles = async () => {
  if (!organisations.value) await organisations.load()
  const orgId = focusedOrganisation()
  if (orgId) await limitsOf(orgId).load()
}

const profileForm = (orgId: string, all: RoleProfiles) => {
  const { role } = open
  const limits = limitsOf(orgId)
  const profile = lastingEdit<{ grants: Grants; features: Switches }>(`${orgId}/${role}`)
  const stored = ({ roleGrants, roleFeatures }: RoleProfiles) => ({
    grants: roleGrants[role] ?? {},
    features: roleFeatures[role] ?? {},
  })
  const { grants, features } = profile.fieldsFor(stored(all))
  const save = () =>
    profile.work.run(async () => {
      const { before } = profile
      const sent = structuredClone(profile.now)
      // Another admin may have changed an integration since the form was opened.
      await limits.load()
      await sendChange(saveRoleProfile, {
        orgId,
        role,
        grants: changedFields(before.grants, sent.grants),
        features: applyChanges(limits.value?.roleFeatures[role] ?? {}, before.features, sent.features),
      })
      // Loads what was really saved: the organisation's ceiling may have lowered it.
      await limits.load()
      profile.markSaved(sent, limits.failure ? sent : stored(limits.value!))
      return { text: t('Perfil salvo.'), look: 'says-good' }
    })
  return html`<form class="role-profile" @submit=${save} @change=${profile.work.forget}>
    <h3>${papelLabel(role)}</h3>
    <p class="muted">
      Vale para todos deste perfil na empresa. A cota de uma pessoa específica, definida na aba anterior, tem prioridade sobre isto. O teto da empresa capa os dois.
    </p>
    ${role === 'orgadmin' ? html`<p class="muted">O admin de empresa também obedece ao teto — ele não é ilimitado.</p>` : nothing}
    <h4>Cotas de API</h4>
    ${quotaForm(grants, all.provedores)}
    <h4>Integrações</h4>
    ${exceptionsForm(features, all.features, t('Herdar'))}
    <footer class="row">
      <button class="btn go">${icon('save')}Salvar perfil</button>
      ${savingLine(profile)}
    </footer>
  </form>`
}

/** Lets a SuperAdmin choose among several organisations. Nothing for everybody else. */
export const organisationChoice = (choose: () => unknown) => {
  const all = visibleOrganisations()
  if (!seesPlatform() || all.length < 2) return nothing
  return html`<select class="field" aria-label="Empresa" ${bound(chosenOrganisation, 'orgId', choose)}>
    ${organisationOptions(focusedOrganisation())}
  </select>`
}

const chooser = ({ perfis }: RoleProfiles) => html`<nav class="profile-list">
  <h3 class="fine">Perfis</h3>
  ${(perfis ?? ROLES_WITH_PROFILE).map(
    role => html`<button
      class="nav ${role === open.role ? 'on' : ''}"
      aria-pressed=${role === open.role}
      @click=${() => {
        open.role = role
        redraw()
      }}
    ><span class="cut">${papelLabel(role)}</span></button>`,
  )}
  <p class="console-note">Cargos personalizados ainda não existem — hoje são estes dois.</p>
</nav>`

/** The limits of each role in an organisation. */
const view = (bar: unknown) => html`
  <header class="row console-head"><h2>Perfis e cotas</h2>${organisationChoice(loadProfiles)} ${bar}</header>
  ${organisations.view(() => {
    const orgId = focusedOrganisation()
    if (!orgId) {
      return html`<p class="console-card console-empty">
        Nenhuma empresa cadastrada ainda. Crie uma em <b>Organização → Criar empresa</b> para definir perfis e cotas.
      </p>`
    }
    return limitsOf(orgId).view(
      all => html`<div class="console-card profiles">${chooser(all)} ${profileForm(orgId, all)}</div>`,
    )
  })}`

export const profiles = { label: 'Perfis e cotas', enter: loadProfiles, view }
