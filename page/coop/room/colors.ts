import { COOP_COLORS } from './session'

/** The `participants` branch of a room, as it is stored. */
export type Entries = Record<string, Record<string, unknown>>

/** The colours that nobody has who is online, first those that nobody in the room ever had. */
export const freeColors = (people: Entries) => {
  const isFree = (among: Entries[string][]) => (color: string) => among.every(person => person.color !== color)
  const all = Object.values(people)
  const free = COOP_COLORS.filter(isFree(all.filter(({ online }) => online !== false)))
  return [...free.filter(isFree(all)), ...free.filter(color => !isFree(all)(color))]
}

/**
 * The colour that a participant should have. People who join at the same moment choose the same one: the first of them keeps
 * it, the others get free ones.
 */
export const ownColor = (people: Entries, selfId: string) => {
  const { color } = people[selfId]
  const there = Object.keys(people).filter(id => people[id].online !== false || id === selfId)
  const alike = there
    .filter(id => people[id].color === color)
    .sort((one, other) => Number(people[one].ts) - Number(people[other].ts) || (one < other ? -1 : 1))
  return freeColors(people)[alike.indexOf(selfId) - 1] ?? color
}
