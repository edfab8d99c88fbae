import { checkInvite, claimInvite as claim, codeFrom } from '../../common/invites'
import { forget, keep, kept } from '../kernel/kept'
import { ask } from './ask'
import { firebaseReady } from './hosted'
import { edition, settings } from './settings'

const CODE = /^[A-Z0-9_-]+$/

/** Whether an invitation code is valid, to be checked before the account is created. Rejects if the service can't be reached. */
export const inviteIsValid = async (typed: string): Promise<boolean> => {
  const code = codeFrom(typed)
  if (!CODE.test(code)) return false
  if (!firebaseReady()) return (settings.localInvites ?? []).map(codeFrom).includes(code)
  return (await ask(checkInvite, { code })).valid
}

/** Gives the signed-in account the role and organisation of a code. */
export const claimInvite = async (typed: string) => {
  const code = codeFrom(typed)
  if (code && edition.backend) await ask(claim, { code })
}

const PENDING = 'vx_invite:'

/** Codes that the service hasn't accepted yet, stored for their account. Each sign-in tries again. */
export const pendingInvite = {
  keep: (uid: string | number, code: string) => keep(PENDING + uid, codeFrom(code)),
  get: (uid: string | number) => kept(PENDING + uid),
  forget: (uid: string | number) => forget(PENDING + uid),
}
