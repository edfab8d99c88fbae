import type { ServerResponse } from 'node:http'
import { report } from '../log'

/** Something in which accounts have sessions or connections. */
interface Place {
  end(uid: string): unknown
  letIn?(uid: string): unknown
}

/** Milliseconds between two checks whether another copy of the service has locked somebody out. */
const LOOK_AGAIN = 2000

/**
 * Keeps track of the responses under way for each account, so that they end when the account is locked out.
 *
 * `places` are ended in their order, sessions before connections: otherwise a device could reconnect with a valid session.
 * `disabledOf` returns which accounts are locked out; it is given if there may be other copies of the service.
 */
export const openPresence = (places: Place[], disabledOf?: (uids: string[]) => Promise<string[]>) => {
  const underWay = new Map<string, Set<ServerResponse>>()
  const hangUp = (uid: string) => {
    for (const response of underWay.get(uid) ?? []) response.destroy()
  }
  const look = async () => {
    if (underWay.size) for (const uid of await disabledOf!([...underWay.keys()])) hangUp(uid)
  }
  const looking =
    disabledOf && setInterval(() => look().catch(error => report('[service] Presence', error)), LOOK_AGAIN)
  return {
    /** Registers a response, to be cut off if the account is locked out before it is complete. */
    answers(uid: string, response: ServerResponse) {
      const mine = underWay.get(uid) ?? new Set()
      underWay.set(uid, mine.add(response))
      response.once('close', () => {
        mine.delete(response)
        if (!mine.size && underWay.get(uid) === mine) underWay.delete(uid)
      })
    },
    /** Ends an account's sessions, its connections to the live database and all of its responses under way. */
    async end(uid: string) {
      hangUp(uid)
      for (const place of places) await place.end(uid)
    },
    /** Lets an account sign in again. */
    async letIn(uid: string) {
      for (const place of places) await place.letIn?.(uid)
    },
    close: () => clearInterval(looking),
  }
}

export type Presence = ReturnType<typeof openPresence>
