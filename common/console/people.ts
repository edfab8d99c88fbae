import * as v from 'valibot'
import { Grants, Switches } from '../access'
import { BaseHash } from '../field'
import { InviteCode, ROLES, type Role } from '../invites'
import { route } from '../route'
import { Email, type EmailCheck, Id, NewAdmin } from './scope'

/** An account, as admins see it. */
export interface MemberEntry {
  uid: string
  /** `name` and `email` may both be empty. */
  name: string
  email: string
  role: Role
  orgId: string | null
  disabled: boolean
  /** How many messages the person has sent today, to all APIs together. */
  usageToday: number
  /** Quotas for this person alone. */
  grants: Grants
  features: Switches
  onboarded: boolean
  toured: boolean
  touredAt: number | null
  nickname: string | null
  /** The person's answers in the onboarding; null if they skipped it. Only sent to SuperAdmins. */
  onboard: Record<string, unknown> | null
}

export const listUsers = route('/admin/users').answers<{ users: MemberEntry[] }>()

/** A person's usage today and in the last 7 days, by API; `image` counts pictures. */
export interface UserUsage {
  hoje: Record<string, { tokens: number }>
  semana: Record<string, { tokens?: number; msgs?: number; count?: number }>
  /** The names of these APIs. The person's own APIs are summed up under `OWN_APIS`. */
  nomes: Record<string, string>
}
export const userUsage = route('/admin/user-usage', { uid: Id }).answers<UserUsage>()

export const setUserGrants = route('/admin/user-set-grants', { uid: Id, grants: Grants }).answers()
export const setUserFeatures = route('/admin/user-set-features', { uid: Id, features: Switches }).answers()
/** `from` is the `hashOf` what the admin saw of the person: `{ role, orgId }`. If that has changed, the service refuses. */
export const setUserRole = route('/admin/user-set-role', {
  uid: Id,
  role: v.picklist(ROLES),
  orgId: v.nullish(Id, null),
  ...BaseHash,
}).answers()
export const disableUser = route('/admin/user-disable', { uid: Id, disabled: v.boolean() }).answers()
export const addSuperadmin = route('/admin/superadmin-add', NewAdmin).answers<EmailCheck>()

export interface InviteEntry {
  code: string
  role: Role
  orgId: string | null
  uses: number
  active: boolean
  /** Set if the code is only for this address. */
  email?: string
}

export const listInvites = route('/admin/invites').answers<{ invites: InviteEntry[] }>()

/** Creates an invitation with the given code, or with a random one for an e-mail address. */
export const createInvite = route('/admin/invite-create', {
  code: v.optional(InviteCode),
  role: v.optional(v.picklist(ROLES), 'member'),
  orgId: v.nullish(Id, null),
  email: v.optional(Email),
}).answers<{ code: string }>()
export const revokeInvite = route('/admin/invite-revoke', { code: InviteCode, active: v.boolean() }).answers()
