import * as v from 'valibot'
import { Grants, Switches } from '../access'
import { Code, ROLES, type Role } from '../invites'
import { route } from '../route'
import { Email, Id, type MaybeUnsure, Named } from './scope'

/** An account, as those who run the platform or its organisation see it. */
export interface MemberEntry {
  uid: string
  /** Both may be empty. */
  name: string
  email: string
  role: Role
  orgId: string | null
  disabled: boolean
  /** Messages of today, to all APIs. */
  usageToday: number
  /** What was set for this person alone. */
  grants: Grants
  features: Switches
  onboarded: boolean
  toured: boolean
  touredAt: number | null
  nickname: string | null
  /** What they answered when they were new, for SuperAdmins; null where they skipped it. */
  onboard: Record<string, unknown> | null
}

export const listUsers = route('/admin/users').answers<{ users: MemberEntry[] }>()

/** What somebody used today and in the last 7 days, by API; `image` counts pictures. */
export interface UserUsage {
  hoje: Record<string, { tokens: number }>
  semana: Record<string, { tokens?: number; msgs?: number; count?: number }>
  /** What these APIs are called; the person's own ones stand together under `OWN_APIS`. */
  nomes: Record<string, string>
}
export const userUsage = route('/admin/user-usage', { uid: Id }).answers<UserUsage>()

export const setUserGrants = route('/admin/user-set-grants', { uid: Id, grants: Grants }).answers()
export const setUserFeatures = route('/admin/user-set-features', { uid: Id, features: Switches }).answers()
export const setUserRole = route('/admin/user-set-role', {
  uid: Id,
  role: v.picklist(ROLES),
  orgId: v.nullish(Id, null),
}).answers()
export const disableUser = route('/admin/user-disable', { uid: Id, disabled: v.boolean() }).answers()
export const addSuperadmin = route('/admin/superadmin-add', Named).answers<MaybeUnsure>()

export interface InviteEntry {
  code: string
  role: Role
  orgId: string | null
  uses: number
  active: boolean
  /** The code works for this address alone. */
  email?: string
}

export const listInvites = route('/admin/invites').answers<{ invites: InviteEntry[] }>()

/** Makes a code that was typed, or one for an address. */
export const createInvite = route('/admin/invite-create', {
  code: v.optional(Code),
  role: v.optional(v.picklist(ROLES), 'member'),
  orgId: v.nullish(Id, null),
  email: v.optional(Email),
}).answers<{ code: string }>()
export const revokeInvite = route('/admin/invite-revoke', { code: Code, active: v.boolean() }).answers()
