import type { Records } from './records'
import type { Draft } from './tree'
import { isMap, Refusal } from './value'

/** So much may somebody say in the rooms of others at once: what their program brings after a lost connection. */
const AT_ONCE = 100
/** After so many milliseconds they may say one thing more. */
const EACH = 1000

/** Suggestions to a coding agent stand in one record, which each has written anew: it counts for one for each so many characters. */
const WRITTEN_ANEW = 100_000

/** How much a write says in rooms, each with what it counts for. */
const spokenIn = async ({ changes, textOf }: Draft, before: Records) => {
  const spoken: { room: string; count: number }[] = []
  for (const [place, value] of changes) {
    const [, room, kind] = /^(rooms\/[^/]+)\/(messages\/|chat\/|code\/suggestions$)/.exec(place) ?? []
    if (!room || !isMap(value)) continue
    if (kind !== 'code/suggestions') {
      spoken.push({ room, count: 1 })
      continue
    }
    const [old] = await before.read([place])
    const added = Object.keys(value).length - (isMap(old!) ? Object.keys(old).length : 0)
    spoken.push({ room, count: added * Math.ceil(textOf(place).length / WRITTEN_ANEW) })
  }
  return spoken
}

/** Everything that is said in a room stands in the thread of everybody there, so it comes no faster than people speak. */
export const keepPace = (now: () => number) => {
  /** When an account may say everything at once again. */
  const rested = new Map<string, number>()

  return {
    async check(uid: string, before: Records, draft: Draft) {
      let said = 0
      for (const { room, count } of await spokenIn(draft, before)) {
        // The host brings the whole conversation into the room.
        if ((await before.read([`${room}/meta/host`]))[0] !== `u_${uid}`) said += count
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
