import type { ServerResponse } from 'node:http'
import { report } from '../log'

/** Where somebody has sessions or connections. */
interface Place {
  end(uid: string): unknown
  letIn?(uid: string): unknown
}

/** Milliseconds after which an answer ends that somebody else's copy of the service was told to end. */
const LOOK_AGAIN = 2000

/**
 * What is going on for somebody, so that it can end with their access.
 *
 * The places end in their order: a device that lost its connection would be back with a session that still holds.
 * `disabledOf` tells who among some accounts was locked out, where other copies of the service may be told to do so.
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
    /** Until it is done, this answer ends with them. */
    answers(uid: string, response: ServerResponse) {
      const mine = underWay.get(uid) ?? new Set()
      underWay.set(uid, mine.add(response))
      response.once('close', () => {
        mine.delete(response)
        if (!mine.size && underWay.get(uid) === mine) underWay.delete(uid)
      })
    },
    /** Ends their sessions, their connections to the live database and every answer that is under way. */
    async end(uid: string) {
      hangUp(uid)
      for (const place of places) await place.end(uid)
    },
    /** Lets them sign in again. */
    async letIn(uid: string) {
      for (const place of places) await place.letIn?.(uid)
    },
    close: () => clearInterval(looking),
  }
}

export type Presence = ReturnType<typeof openPresence>
