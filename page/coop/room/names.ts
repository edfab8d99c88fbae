import type { ParticipantRecords } from './colors'

/** The most characters that a room accepts in a name. */
const MAX_NAME_CHARS = 120

/** A name as people tell it from others: they don't see a second space, nor notice capitals and punctuation. */
const asSeen = (name: string) =>
  name
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[\s\p{P}\p{DI}]/gu, '')

/** A name, numbered if somebody else has it. */
export const freeName = (name: string, others: string[]) => {
  const taken = new Set(others.map(asSeen))
  const base = name.replace(/ \(\d+\)$/, '').slice(0, MAX_NAME_CHARS - 10)
  let free = name
  for (let n = 2; taken.has(asSeen(free)); n++) free = `${base} (${n})`
  return free
}

/**
 * The names by which people and models tell the participants of a room apart, by their ids. People who join at the same moment may
 * have chosen the same one, and can't change it in the room: one of them keeps it, the host before all others.
 */
export const distinctNames = (people: ParticipantRecords, host?: string) => {
  const stored = ([id, { name }]: [string, Record<string, unknown>]) =>
    [id, typeof name === 'string' ? name.trim().slice(0, MAX_NAME_CHARS) : ''] as const
  const names = new Map(Object.entries(people).map(stored))
  const ids = [...names.keys()].sort(
    (one, other) => Number(other === host) - Number(one === host) || (one < other ? -1 : 1),
  )
  const kept = new Set<string>()
  for (const id of ids) {
    const name = names.get(id)!
    if (name && kept.has(asSeen(name))) names.set(id, freeName(name, [...names.values()]))
    kept.add(asSeen(name))
  }
  return names
}
