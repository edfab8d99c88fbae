import type { Records } from './records'
import type { Draft } from './tree'
import { DatabaseRefusal, isMap, valueIn } from './value'

/** Messages that somebody may send to the rooms of others at once, as a page does after a lost connection. */
const MAX_BURST = 100
/** Milliseconds after which one more message is allowed. */
const MS_PER_MESSAGE = 1000

/** How many messages a small update counts as. The text that somebody types is sent two or three times a second. */
const SMALL_UPDATE_COST = 0.2

/** Characters of a plan that count as one message, since no message can be longer. */
const CHARS_PER_MESSAGE = 20_000
/** Characters of all suggestions to a coding agent that count as one message: each new one rewrites the record with all. */
const SUGGESTION_CHARS_PER_MESSAGE = 100_000

/**
 * How many messages a write to a room counts as, by the part of the room. Parts without a row here are written again and again,
 * such as the text in a prompt box, and count as `SMALL_UPDATE_COST` each time.
 */
const MESSAGE_COSTS: Record<string, (place: string, draft: Draft, before: Records) => Promise<number>> = {
  messages: async () => 1,
  chat: async () => 1,
  // Everybody can edit a plan, word by word.
  async estruturas(place, { jsonOf }, before) {
    const had = (await before.sizes([place])).get(place)
    return Math.max(had ? SMALL_UPDATE_COST : 1, (jsonOf(place).length - (had ?? 0)) / CHARS_PER_MESSAGE)
  },
  // People can always leave.
  async participants(place, { changes }, before) {
    const [old] = await before.read([place])
    return valueIn(old!, ['online']) && !valueIn(changes.get(place)!, ['online']) ? 0 : SMALL_UPDATE_COST
  },
  async 'code/suggestions'(place, { changes, jsonOf }, before) {
    const [old] = await before.read([place])
    const [had, has] = [old!, changes.get(place)!].map(all => (isMap(all) ? Object.keys(all).length : 0))
    return (has - had) * Math.ceil(jsonOf(place).length / SUGGESTION_CHARS_PER_MESSAGE)
  },
}

/** Limits how fast somebody can write in the rooms of others, since all of it ends up in the threads of everybody there. */
export const newRateLimit = (now: () => number) => {
  /** For each account, when it may send `MAX_BURST` messages at once again. */
  const rested = new Map<string, number>()

  return {
    async check(uid: string, before: Records, draft: Draft) {
      let cost = 0
      for (const [place, value] of draft.changes) {
        const [, room, kind] = /^(rooms\/[^/]+)\/(code\/[^/]+|[^/]+)/.exec(place) ?? []
        if (!room || value === null) continue
        // The founder and the host have no limit, since they bring a whole conversation into the room.
        const [founder, host] = await before.read([room.replace('rooms', 'founders'), `${room}/meta/host`])
        if (founder !== uid && host !== `u_${uid}`)
          cost += (await MESSAGE_COSTS[kind!]?.(place, draft, before)) ?? SMALL_UPDATE_COST
      }
      if (!cost) return
      const time = now()
      const after = Math.max(time, rested.get(uid) ?? 0) + cost * MS_PER_MESSAGE
      if (after > time + MAX_BURST * MS_PER_MESSAGE)
        throw new DatabaseRefusal('too_fast', 'Too many messages in a short time')
      for (const [other, until] of rested) {
        if (until > time) break
        rested.delete(other)
      }
      rested.delete(uid)
      rested.set(uid, after)
    },
  }
}
