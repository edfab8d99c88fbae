import { claimInvite as claim } from '../../common/invites'
import { forget, keep, kept } from '../kernel/kept'
import { ask } from './ask'
import { firebaseReady } from './hosted'
import { edition, settings } from './settings'
import { hostedClient } from './user'

const plain = (code: string) => code.trim().toUpperCase()

/** Codes become a part of a database path, so nothing else may stand in them. */
const CODE = /^[A-Z0-9_-]+$/

/** Whether a code opens an account now. It is asked before anything of the account exists. */
export const inviteIsValid = async (typed: string): Promise<boolean> => {
  const code = plain(typed)
  if (!CODE.test(code)) return false
  if (!firebaseReady()) return (settings.localInvites ?? []).map(plain).includes(code)
  const client = await hostedClient()
  try {
    const invite = (await client.live.get(client.live.ref(client.db, `invites/${code}`))).val()
    if (invite === null) return false
    return typeof invite === 'object' ? invite.active !== false : invite !== false
  } catch (error) {
    console.warn('[Velmora] Erro ao checar convite:', error)
    return false
  }
}

/** Gives the signed-in account the role and organisation of a code. */
export const claimInvite = async (typed: string) => {
  const code = plain(typed)
  if (code && edition.backend) await ask(claim, { code })
}

const PENDING = 'vx_invite:'

/** A code whose claim did not get through stays with its account, and is tried again at each sign-in. */
export const pendingInvite = {
  keep: (uid: string | number, code: string) => keep(PENDING + uid, plain(code)),
  get: (uid: string | number) => kept(PENDING + uid),
  forget: (uid: string | number) => forget(PENDING + uid),
}
