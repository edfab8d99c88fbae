import * as v from 'valibot'
import { Grants, Switches } from '../access'
import type { SaveResult } from '../concurrent-edits'
import { BaseHash, trimmedText } from '../field'
import { ROLES, type Role } from '../invites'
import { type ErrorBody, route } from '../route'
import { TaskAccount } from '../tasks'
import type { LimitOptions } from './platform'
import { type EmailCheck, Id, NewAdmin, Scope } from './scope'

export interface Organisation {
  orgId: string
  name: string
  members: number
  adminUid: string | null
  /** The quotas of roles and people within the organisation can't exceed these. */
  ceiling: Grants
  /** An integration that is off here is off for all members. */
  features: Switches
}

export const listOrganisations = route('/admin/org-list').answers<{ orgs: Organisation[] }>()
export const createOrganisation = route('/admin/org-create', {
  name: v.pipe(trimmedText(120), v.minLength(1, 'Digite o nome da empresa.')),
}).answers<{ orgId: string }>()
/** `manteveSuperadmin`: the account stays a SuperAdmin, and runs this organisation as well. */
export const setOrganisationAdmin = route('/admin/org-set-admin', { orgId: Id, ...NewAdmin }).answers<
  EmailCheck & { manteveSuperadmin?: boolean }
>()
export const setCeiling = route('/admin/org-set-ceiling', { orgId: Id, ceiling: Grants }).answers()
export const setOrganisationFeatures = route('/admin/org-set-features', { orgId: Id, features: Switches }).answers()

/** What each role may use within an organisation. */
export interface RoleProfiles extends LimitOptions {
  perfis?: Role[]
  roleGrants: Partial<Record<Role, Grants>>
  roleFeatures: Partial<Record<Role, Switches>>
}
export const roleProfiles = route('/admin/org-role-get', Scope).answers<RoleProfiles & { orgId: string }>()
export const saveRoleProfile = route('/admin/org-role-save', {
  orgId: Id,
  role: v.picklist(ROLES),
  grants: Grants,
  features: Switches,
}).answers()

/** An organisation's account at a project tool, which its members can use. */
export const integrationStatus = route('/admin/org-integration-status', {
  orgId: Id,
  provider: TaskAccount.provider,
}).answers<{
  connected: boolean
  username: string
}>()
/** Connects the account after checking that the tool accepts it. With `remove`, disconnects it. */
export const setIntegration = route('/admin/org-set-integration', {
  ...TaskAccount,
  orgId: Id,
  remove: v.optional(v.boolean(), false),
}).answers<{ username: string }>()

export const TEAM_SIZES = ['', '1-10', '11-50', '51-200', '201-1000', '1000+'] as const

/** Facts about an organisation, from which instructions can be drafted. */
const Profile = {
  site: trimmedText(300),
  setor: trimmedText(200),
  tamanho: v.picklist(TEAM_SIZES),
  times: v.pipe(v.array(trimmedText(40)), v.maxLength(10)),
}
export type OrganisationProfile = v.InferOutput<v.ObjectSchema<typeof Profile, undefined>>

export const readProfile = route('/admin/org-profile-get', Scope).answers<{
  nome: string
  perfil: OrganisationProfile
}>()
export const saveProfile = route('/admin/org-profile-save', { ...Profile, ...Scope, ...BaseHash }).answers<
  SaveResult<OrganisationProfile>
>()

/** Drafts instructions from the profile and the organisation's site. Saves nothing. */
export const suggestInstructions = route('/admin/org-profile-suggest', {
  ...Profile,
  ...Scope,
  nome: v.optional(trimmedText(120), ''),
}).answers<{ ok: true; rascunho: string; leuOSite: boolean } | ({ ok: false } & ErrorBody)>()

/** Instructions for every conversation: an organisation's own, or else those of the platform. */
export interface Instructions {
  texto: string
  /** Whether they are switched on. */
  ativo: boolean
}

export const readInstructions = route('/admin/prompt-get', Scope).answers<
  Instructions & {
    /** "plataforma", or the organisation's id. */
    escopo: string
    /** The platform's text, which applies while the organisation has none of its own. */
    herdado: string
  }
>()
export const saveInstructions = route('/admin/prompt-save', {
  ...Scope,
  ...BaseHash,
  texto: v.pipe(v.string(), v.maxLength(4000, 'Máximo de 4000 caracteres.')),
  ativo: v.boolean(),
}).answers<SaveResult<Instructions> & { tamanho?: number; ativo?: boolean }>()
