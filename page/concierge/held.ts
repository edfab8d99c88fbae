import { same } from '../threads/changes'
import { waitsFor } from './perform'
import type { ActionCard, Request, Talk } from './talk'

/** The cards of a conversation that wait for the person's click. */
export const waiting = ({ lines }: Talk) =>
  lines.flatMap(line => (line.role === 'ai' ? line.actions : [])).filter(one => one.waits && one.status === 'proposta')

const remove = (talk: Talk, card: ActionCard) => {
  for (const line of talk.lines) if (line.role === 'ai') line.actions = line.actions.filter(one => one !== card)
}

/** Whether the person has written something since a card came, and so won't look for it above that. */
const isPassed = ({ lines }: Talk, card: ActionCard) =>
  lines.findLastIndex(({ role }) => role === 'user') >
  lines.findIndex(line => line.role === 'ai' && line.actions.includes(card))

/** Holds an action back, with its request, if it needs the person's click. Returns whether it does. */
export const holdBack = (card: ActionCard, talk: Talk, request: Request): boolean => {
  const { aim } = request
  if (card.status !== 'proposta' || card.isAllowed || !waitsFor(card, talk, aim)) return false
  // Models ask again for actions that are still waiting. One card is enough.
  const before = waiting(talk).find(
    one => one.id === card.id && one.waits!.aim.thread === aim.thread && same(one.args, card.args),
  )
  if (before && !isPassed(talk, before)) remove(talk, card)
  else {
    if (before) remove(talk, before)
    card.waits = { ...request, aim: { ...aim } }
  }
  return true
}
