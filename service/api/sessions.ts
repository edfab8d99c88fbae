import type { ServerResponse } from 'node:http'
import { report } from '../log'

/** Something in which accounts have sessions or connections. */
interface SessionHolder {
  end(uid: string): unknown
  letIn?(uid: string): unknown
}

/** Milliseconds between two checks whether another copy of the service has locked somebody out. */
const LOCKOUT_CHECK_MS = 2000

/**
 * Keeps track of the responses under way for each account, so that they end when the account is locked out.
 *
 * `holders` are ended in their order, sessions before connections: otherwise a device could reconnect with a valid session.
 * `filterDisabled` resolves to those accounts that are locked out. It is given if there may be other copies of the service.
 */
export const openSessions = (holders: SessionHolder[], filterDisabled?: (uids: string[]) => Promise<string[]>) => {
  const underWay = new Map<string, Set<ServerResponse>>()
  const endResponses = (uid: string) => {
    for (const response of underWay.get(uid) ?? []) response.destroy()
  }
  const checkLockouts = async () => {
    if (underWay.size) for (const uid of await filterDisabled!([...underWay.keys()])) endResponses(uid)
  }
  const timer =
    filterDisabled &&
    setInterval(() => checkLockouts().catch(error => report('[service] Presence', error)), LOCKOUT_CHECK_MS)
  return {
    /** Registers a response, to be cut off if the account is locked out before it is complete. */
    addResponse(uid: string, response: ServerResponse) {
      const responses = underWay.get(uid) ?? new Set()
      underWay.set(uid, responses.add(response))
      response.once('close', () => {
        responses.delete(response)
        if (!responses.size && underWay.get(uid) === responses) underWay.delete(uid)
      })
    },
    /** Ends an account's sessions, its connections to the live database and all of its responses under way. */
    async end(uid: string) {
      endResponses(uid)
      for (const holder of holders) await holder.end(uid)
    },
    /** Lets an account sign in again. */
    async letIn(uid: string) {
      for (const holder of holders) await holder.letIn?.(uid)
    },
    close: () => clearInterval(timer),
  }
}

export type Sessions = ReturnType<typeof openSessions>
