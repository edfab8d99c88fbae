import { checkInvite, claimInvite as claim, inviteCodeFrom } from '../../common/invites'
import { readLocal, removeLocal, writeLocal } from '../kernel/local-storage'
import { callService } from './call-service'
import { firebaseReady } from './firebase'
import { edition, settings } from './settings'

const CODE = /^[A-Z0-9_-]+$/

/** Whether an invitation code is valid, to be checked before the account is created. Rejects if the service can't be reached. */
export const inviteIsValid = async (typed: string): Promise<boolean> => {
  const code = inviteCodeFrom(typed)
  if (!CODE.test(code)) return false
  if (!firebaseReady()) return (settings.localInvites ?? []).map(inviteCodeFrom).includes(code)
  return (await callService(checkInvite, { code })).valid
}

/** Gives the signed-in account the role and organisation of a code. */
export const claimInvite = async (typed: string) => {
  const code = inviteCodeFrom(typed)
  if (code && edition.backend) await callService(claim, { code })
}

const PENDING = 'vx_invite:'

/** Codes that the service hasn't accepted yet, stored for their account. Each sign-in tries again. */
export const pendingInvite = {
  keep: (uid: string | number, code: string) => writeLocal(PENDING + uid, inviteCodeFrom(code)),
  get: (uid: string | number) => readLocal(PENDING + uid),
  forget: (uid: string | number) => removeLocal(PENDING + uid),
}
