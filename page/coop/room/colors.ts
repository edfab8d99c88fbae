import { COOP_COLORS } from './session'

/** The people of a room, as it has them. */
export type Entries = Record<string, Record<string, unknown>>

/** The colours that nobody there has, first those that nobody ever had. */
export const freeColors = (people: Entries) => {
  const isFree = (among: Entries[string][]) => (color: string) => among.every(person => person.color !== color)
  const all = Object.values(people)
  const free = COOP_COLORS.filter(isFree(all.filter(({ online }) => online !== false)))
  return [...free.filter(isFree(all)), ...free.filter(color => !isFree(all)(color))]
}

/**
 * The colour by which the others know somebody. Those who came at the same moment took the same one: the first of them keeps
 * it, and each other takes another that is free.
 */
export const ownColor = (people: Entries, selfId: string) => {
  const { color } = people[selfId]
  const there = Object.keys(people).filter(id => people[id].online !== false || id === selfId)
  const alike = there
    .filter(id => people[id].color === color)
    .sort((one, other) => Number(people[one].ts) - Number(people[other].ts) || (one < other ? -1 : 1))
  return freeColors(people)[alike.indexOf(selfId) - 1] ?? color
}
