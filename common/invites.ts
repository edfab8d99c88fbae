import * as v from 'valibot'
import { route } from './route'

export const ROLES = ['superadmin', 'orgadmin', 'member', 'domestic'] as const
export type Role = (typeof ROLES)[number]

/** An invitation code in its stored form. People who copy one by hand write spaces for the hyphens. */
export const inviteCodeFrom = (typed: string) => typed.trim().toUpperCase().replace(/\s+/g, '-')

export const InviteCode = v.pipe(
  v.string(),
  v.transform(inviteCodeFrom),
  v.regex(/^[A-Z0-9_-]{1,64}$/, 'Um código só tem letras, números, - e _.'),
)

/** Whether a code is valid now. Needs no account. */
export const checkInvite = route('/invite-check', { code: InviteCode }).answers<{ valid: boolean }>()

/** Gives the signed-in account the role and organisation of an invitation. */
export const claimInvite = route('/claim-invite', { code: InviteCode }).answers<{
  role: Role
  orgId: string | null
}>()

/** What the signed-in account may administer, and for which organisation. The role is empty without an accepted invitation. */
export const adminRights = route('/admin/bootstrap').answers<{
  admin: boolean
  role: Role | ''
  orgId?: string
}>()
