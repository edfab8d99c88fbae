import type { Records } from './records'
import type { Draft } from './tree'
import { Refusal } from './value'

/** So much may somebody say in the rooms of others at once: what their program brings after a lost connection. */
const AT_ONCE = 100
/** After so many milliseconds they may say one thing more. */
const EACH = 1000

/** The rooms in which a write says something, once for each thing. */
const spokenIn = ({ changes }: Draft) =>
  [...changes].flatMap(([place, value]) => {
    const [, room] = /^(rooms\/[^/]+)\/(?:messages|chat)\//.exec(place) ?? []
    return room && value !== null ? [room] : []
  })

/** Everything that is said in a room stands in the thread of everybody there, so it comes no faster than people speak. */
export const keepPace = (now: () => number) => {
  /** When an account may say everything at once again. */
  const rested = new Map<string, number>()

  return {
    async check(uid: string, before: Records, draft: Draft) {
      let said = 0
      for (const room of spokenIn(draft)) {
        // The host brings the whole conversation into the room.
        if ((await before.read([`${room}/meta/host`]))[0] !== `u_${uid}`) said++
      }
      if (!said) return
      const time = now()
      const after = Math.max(time, rested.get(uid) ?? 0) + said * EACH
      if (after > time + AT_ONCE * EACH) throw new Refusal('too_fast', 'Too many messages in a short time')
      for (const [other, until] of rested) {
        if (until > time) break
        rested.delete(other)
      }
      rested.delete(uid)
      rested.set(uid, after)
    },
  }
}
