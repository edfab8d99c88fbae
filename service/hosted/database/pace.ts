import type { Records } from './records'
import type { Draft } from './tree'
import { DatabaseRefusal, isMap, valueIn } from './value'

/** So much may somebody say in the rooms of others at once: what their program brings after a lost connection. */
const AT_ONCE = 100
/** After so many milliseconds they may say one thing more. */
const EACH = 1000

/** People who type are seen to do so two or three times a second. */
const LITTLE = 0.2

/** A plan counts for one message for each so many characters: the longest has no more. */
const MESSAGE = 20_000
/** Suggestions to a coding agent stand in one record, which each has written anew: it counts for one for each so many characters. */
const WRITTEN_ANEW = 100_000

/**
 * For how many messages each record counts that others see in a room, by what a write makes of it. What has no row here is
 * written again and again, such as the words in a prompt box, and counts a little each time.
 */
const COUNTS: Record<string, (place: string, draft: Draft, before: Records) => Promise<number>> = {
  messages: async () => 1,
  chat: async () => 1,
  // Everybody writes in a plan, word by word.
  async estruturas(place, { textOf }, before) {
    const had = (await before.sizes([place])).get(place)
    return Math.max(had ? LITTLE : 1, (textOf(place).length - (had ?? 0)) / MESSAGE)
  },
  // Whoever goes may always say so.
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

/** Everything that is said in a room stands in the thread of everybody there, so it comes no faster than people speak. */
export const keepPace = (now: () => number) => {
  /** When an account may say everything at once again. */
  const rested = new Map<string, number>()

  return {
    async check(uid: string, before: Records, draft: Draft) {
      let said = 0
      for (const [place, value] of draft.changes) {
        const [, room, kind] = /^(rooms\/[^/]+)\/(code\/[^/]+|[^/]+)/.exec(place) ?? []
        if (!room || value === null) continue
        // Whoever opened it or leads it brings a whole conversation.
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
