import type { Records } from './records'
import type { Draft } from './tree'
import { DatabaseRefusal, isMap, valueIn } from './value'

/** Messages that somebody may send to the rooms of others at once, as a page does after a lost connection. */
const AT_ONCE = 100
/** Milliseconds after which one more message is allowed. */
const EACH = 1000

/** How many messages a small update counts as. The text that somebody types is sent two or three times a second. */
const LITTLE = 0.2

/** Characters of a plan that count as one message, since no message can be longer. */
const MESSAGE = 20_000
/** Characters of all suggestions to a coding agent that count as one message: each new one rewrites the record with all. */
const WRITTEN_ANEW = 100_000

/**
 * How many messages a write to a room counts as, by the part of the room. Parts without a row here are written again and again,
 * such as the text in a prompt box, and count as `LITTLE` each time.
 */
const COUNTS: Record<string, (place: string, draft: Draft, before: Records) => Promise<number>> = {
  messages: async () => 1,
  chat: async () => 1,
  // Everybody can edit a plan, word by word.
  async estruturas(place, { textOf }, before) {
    const had = (await before.sizes([place])).get(place)
    return Math.max(had ? LITTLE : 1, (textOf(place).length - (had ?? 0)) / MESSAGE)
  },
  // People can always leave.
  async participants(place, { changes }, before) {
    const [old] = await before.read([place])
    return valueIn(old!, ['online']) && !valueIn(changes.get(place)!, ['online']) ? 0 : LITTLE
  },
  async 'code/suggestions'(place, { changes, textOf }, before) {
    const [old] = await before.read([place])
    const [had, has] = [old!, changes.get(place)!].map(all => (isMap(all) ? Object.keys(all).length : 0))
    return (has - had) * Math.ceil(textOf(place).length / WRITTEN_ANEW)
  },
}

/** Limits how fast somebody can write in the rooms of others, since all of it ends up in the threads of everybody there. */
export const keepPace = (now: () => number) => {
  /** For each account, when it may send `AT_ONCE` messages at once again. */
  const rested = new Map<string, number>()

  return {
    async check(uid: string, before: Records, draft: Draft) {
      let said = 0
      for (const [place, value] of draft.changes) {
        const [, room, kind] = /^(rooms\/[^/]+)\/(code\/[^/]+|[^/]+)/.exec(place) ?? []
        if (!room || value === null) continue
        // The founder and the host have no limit, since they bring a whole conversation into the room.
        const [founder, host] = await before.read([room.replace('rooms', 'founders'), `${room}/meta/host`])
        if (founder !== uid && host !== `u_${uid}`) said += (await COUNTS[kind!]?.(place, draft, before)) ?? LITTLE
      }
      if (!said) return
      const time = now()
      const after = Math.max(time, rested.get(uid) ?? 0) + said * EACH
      if (after > time + AT_ONCE * EACH) throw new DatabaseRefusal('too_fast', 'Too many messages in a short time')
      for (const [other, until] of rested) {
        if (until > time) break
        rested.delete(other)
      }
      rested.delete(uid)
      rested.set(uid, after)
    },
  }
}
