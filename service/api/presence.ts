import type { ServerResponse } from 'node:http'

/** What is going on for somebody, so that it can end with their access. */
export interface Presence {
  /** Until it is done, this answer ends with them. */
  answers(uid: string, response: ServerResponse): void
  /** Ends their sessions, their connections to the live database and every answer that is under way. */
  end(uid: string): Promise<void>
}

/**
 * `places` end what they have of somebody: the identity service and then the live database, where these run here. In this
 * order, or a device that lost its connection would be back with a session that still holds.
 */
export const openPresence = (places: ((uid: string) => unknown)[]): Presence => {
  const underWay = new Map<string, Set<ServerResponse>>()
  return {
    answers(uid, response) {
      const mine = underWay.get(uid) ?? new Set()
      underWay.set(uid, mine.add(response))
      response.once('close', () => {
        mine.delete(response)
        if (!mine.size && underWay.get(uid) === mine) underWay.delete(uid)
      })
    },
    async end(uid) {
      for (const response of underWay.get(uid) ?? []) response.destroy()
      for (const end of places) await end(uid)
    },
  }
}
