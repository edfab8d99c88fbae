import { checkInvite, claimInvite as claim, codeFrom } from '../../common/invites'
import { forget, keep, kept } from '../kernel/kept'
import { ask } from './ask'
import { firebaseReady } from './hosted'
import { edition, settings } from './settings'

const CODE = /^[A-Z0-9_-]+$/

/** Whether a code opens an account now. It is asked before anything of the account exists, and fails where nobody can tell. */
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

/** A code whose claim did not get through stays with its account, and is tried again at each sign-in. */
export const pendingInvite = {
  keep: (uid: string | number, code: string) => keep(PENDING + uid, codeFrom(code)),
  get: (uid: string | number) => kept(PENDING + uid),
  forget: (uid: string | number) => forget(PENDING + uid),
}
