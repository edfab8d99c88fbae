import { same } from '../threads/changes'
import { waitsFor } from './perform'
import type { ActionCard, Request, Talk } from './talk'

/** The cards of a conversation that wait for the person's click. */
export const waiting = ({ lines }: Talk) =>
  lines.flatMap(line => (line.role === 'ai' ? line.actions : [])).filter(one => one.waits && one.status === 'proposta')

const remove = (talk: Talk, card: ActionCard) => {
  for (const line of talk.lines) if (line.role === 'ai') line.actions = line.actions.filter(one => one !== card)
}

/** Whether the person has said something after a card came. Then they look for it below that. */
const isPassed = ({ lines }: Talk, card: ActionCard) =>
  lines.findLastIndex(({ role }) => role === 'user') >
  lines.findIndex(line => line.role === 'ai' && line.actions.includes(card))

/** Keeps an action back until the person clicks it, if it needs that, with the thread that it is meant for. Answers whether it did. */
export const holdBack = (card: ActionCard, talk: Talk, request: Request): boolean => {
  const { aim } = request
  if (card.status !== 'proposta' || card.isAllowed || !waitsFor(card, talk, aim)) return false
  // Models ask again for what they were told to leave.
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
