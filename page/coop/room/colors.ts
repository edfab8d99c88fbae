import { COOP_COLORS } from './session'

/** The `participants` branch of a room, as it is stored. */
export type ParticipantRecords = Record<string, Record<string, unknown>>

/** The colours that nobody has who is online, first those that nobody in the room ever had. */
export const freeColors = (people: ParticipantRecords) => {
  const isFree = (among: ParticipantRecords[string][]) => (color: string) =>
    among.every(person => person.color !== color)
  const everybody = Object.values(people)
  const free = COOP_COLORS.filter(isFree(everybody.filter(({ online }) => online !== false)))
  return [...free.filter(isFree(everybody)), ...free.filter(color => !isFree(everybody)(color))]
}

/**
 * The colour that a participant should have. People who join at the same moment choose the same one: the first of them keeps
 * it, the others get free ones.
 */
export const ownColor = (people: ParticipantRecords, selfId: string) => {
  const { color } = people[selfId]
  const present = Object.keys(people).filter(id => people[id].online !== false || id === selfId)
  const sameColor = present
    .filter(id => people[id].color === color)
    .sort((one, other) => Number(people[one].ts) - Number(people[other].ts) || (one < other ? -1 : 1))
  return freeColors(people)[sameColor.indexOf(selfId) - 1] ?? color
}
