import { isEqual } from '../threads/changes'
import { needsClick } from './perform'
import type { ActionCard, Talk, UserRequest } from './talk'

/** The cards of a conversation that wait for the person's click. */
export const heldActions = ({ lines }: Talk) =>
  lines
    .flatMap(line => (line.role === 'ai' ? line.actions : []))
    .filter(one => one.heldRequest && one.status === 'proposta')

const remove = (talk: Talk, card: ActionCard) => {
  for (const line of talk.lines) if (line.role === 'ai') line.actions = line.actions.filter(one => one !== card)
}

/** Whether the person has written something since a card appeared, and so won't scroll up to find it. */
const hasWrittenSince = ({ lines }: Talk, card: ActionCard) =>
  lines.findLastIndex(({ role }) => role === 'user') >
  lines.findIndex(line => line.role === 'ai' && line.actions.includes(card))

/** Holds an action back, with its request, if it needs the person's click. Returns whether it does. */
export const holdBack = (card: ActionCard, talk: Talk, request: UserRequest): boolean => {
  const { aim } = request
  if (card.status !== 'proposta' || card.isAllowed || !needsClick(card, talk, aim)) return false
  // Models ask again for actions that are still waiting. One card is enough.
  const earlier = heldActions(talk).find(
    one => one.id === card.id && one.heldRequest!.aim.thread === aim.thread && isEqual(one.args, card.args),
  )
  if (earlier && !hasWrittenSince(talk, earlier)) remove(talk, card)
  else {
    if (earlier) remove(talk, earlier)
    card.heldRequest = { ...request, aim: { ...aim } }
  }
  return true
}
