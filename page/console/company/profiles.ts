import './profiles.css'
import type { Grants, Switches } from '../../../common/access'
import { saveRoleProfile } from '../../../common/console/organisations'
import type { Role } from '../../../common/invites'
import { changed, changedIn } from '../../../common/saved'
import { icon } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html, nothing, redraw } from '../../kernel/markup'
import { accountState, state } from '../../kernel/state'
import { focusedOrganisation, type Limits, limitsOf, organisations, seenOrganisations } from './lists'
import { organisationOptions } from './organisation-choice'
import { quotaForm } from './quotas'
import { papelLabel, seesPlatform } from './role'
import { change } from './source'
import { exceptionsForm } from './switches'

/** What is being set for a role, and what became of saving it. */
interface Draft {
  /** The answer that it began from, and what stood there. */
  all: Limits
  before: string
  grants: Grants
  features: Switches
  said?: { text: string; good: boolean }
}

declare module '../../kernel/state' {
  interface State {
    openProfile: Role
  }
}
accountState(() => ({ openProfile: 'member' }))

/** By organisation and role; with the answers they go, at the latest. */
const drafts = new WeakMap<typeof state.consoleAnswers, Map<string, Draft>>()

/** All others belong to no organisation, or to the whole platform. */
const ROLES_WITH_PROFILE: Role[] = ['orgadmin', 'member']

export const loadProfiles = async () => {
  if (!organisations.value) await organisations.load()
  const orgId = focusedOrganisation()
  if (orgId) await limitsOf(orgId).load()
}

const textOf = ({ grants, features }: Pick<Draft, 'grants' | 'features'>) => JSON.stringify([grants, features])
const isTyped = (draft: Draft) => textOf(draft) !== draft.before

/** What was typed and not saved outlasts a new answer; all else shows what is stored now. */
const draftOf = (orgId: string, all: Limits, role: Role): Draft => {
  const begun = drafts.get(state.consoleAnswers) ?? new Map<string, Draft>()
  drafts.set(state.consoleAnswers, begun)
  const id = `${orgId}/${role}`
  const old = begun.get(id)
  if (old && (old.all === all || isTyped(old))) return old
  const stored = { grants: all.roleGrants[role] ?? {}, features: all.roleFeatures[role] ?? {} }
  const before = textOf(stored)
  // The same as it was: its fields stay, and with them the place where somebody is about to type.
  if (old?.before === before) return Object.assign(old, { all, said: undefined })
  const draft = { ...structuredClone(stored), all, before }
  begun.set(id, draft)
  return draft
}

const salvarPerfil = async (orgId: string, role: Role, draft: Draft) => {
  const sent = textOf(draft)
  const before: [Grants, Switches] = JSON.parse(draft.before)
  const now: [Grants, Switches] = JSON.parse(sent)
  const limits = limitsOf(orgId)
  try {
    // Another administrator may have switched something since this was opened.
    await limits.load()
    const grants = changed(before[0], now[0])
    const features = changedIn(limits.value?.roleFeatures[role] ?? {}, before[1], now[1])
    await change(saveRoleProfile, { orgId, role, grants, features })
    draft.before = sent
    // What was saved is what shows: the company's cap may have lowered it.
    await limits.load()
    const fresh = limits.value && draftOf(orgId, limits.value, role)
    if (fresh && !isTyped(fresh)) fresh.said = { text: t('Perfil salvo.'), good: true }
  } catch (error) {
    draft.said = { text: (error as Error).message, good: false }
  }
  redraw()
}

const profileForm = (orgId: string, all: Limits) => {
  const role = state.openProfile
  const draft = draftOf(orgId, all, role)
  const save = () => void salvarPerfil(orgId, role, draft)
  const touch = () => {
    draft.said = undefined
    redraw()
  }
  return html`<form class="role-profile" @submit=${save} @change=${touch}>
    <h3>${t(papelLabel(role))}</h3>
    <p class="muted">
      Vale para todos deste perfil na empresa. A cota de uma pessoa específica, definida na aba anterior, tem prioridade sobre isto. O teto da empresa capa os dois.
    </p>
    ${role === 'orgadmin' ? html`<p class="muted">O admin de empresa também obedece ao teto — ele não é ilimitado.</p>` : nothing}
    <h4>Cotas de API</h4>
    ${quotaForm(draft.grants, all.provedores)}
    <h4>Integrações</h4>
    ${exceptionsForm(draft.features, all.features, t('Herdar'))}
    <footer>
      <button class="btn go">${icon('save')}<span>Salvar perfil</span></button>
      <span class=${draft.said ? (draft.said.good ? 'says-good' : 'says-bad') : 'muted'} role="status">
        ${draft.said?.text ?? (isTyped(draft) ? t('Ainda não salvo.') : '')}
      </span>
    </footer>
  </form>`
}

/** Where a SuperAdmin chooses among several organisations; nothing for everybody else. */
export const organisationChoice = (choose: () => unknown) => {
  const all = seenOrganisations()
  if (!seesPlatform() || all.length < 2) return nothing
  return html`<select
    class="field organisation-choice"
    aria-label="Empresa"
    @change=${({ currentTarget }: Event) => {
      state.chosenOrganisation = (currentTarget as HTMLSelectElement).value
      choose()
    }}
  >${organisationOptions(all, focusedOrganisation())}</select>`
}

const chooser = ({ perfis }: Limits) => html`<nav class="profile-list">
  <h3>Perfis</h3>
  ${(perfis ?? ROLES_WITH_PROFILE).map(
    role => html`<button
      class="nav ${role === state.openProfile ? 'on' : ''}"
      aria-pressed=${role === state.openProfile}
      @click=${() => {
        state.openProfile = role
        redraw()
      }}
    ><span class="cut">${t(papelLabel(role))}</span></button>`,
  )}
  <p class="console-note">Cargos personalizados ainda não existem — hoje são estes dois.</p>
</nav>`

/** What each role of an organisation may use. */
export const profilesView = (switcher: unknown) => html`
  <header class="console-head"><h2>Perfis e cotas</h2>${organisationChoice(loadProfiles)} ${switcher}</header>
  ${organisations.view(() => {
    const orgId = focusedOrganisation()
    if (!orgId) {
      return html`<p class="console-card console-empty">
        <span>Nenhuma empresa cadastrada ainda. Crie uma em</span> <b>Empresa → Criar empresa</b> <span>para definir perfis e cotas.</span>
      </p>`
    }
    return limitsOf(orgId).view(
      all => html`<div class="console-card profiles">${chooser(all)} ${profileForm(orgId, all)}</div>`,
    )
  })}`
