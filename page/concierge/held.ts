import { same } from '../threads/changes'
import { mustBeSeen } from './perform'
import type { ActionCard, Request, Talk } from './talk'

/** Whether an action needs what another one has yet to make. */
const needs = ({ id, args }: ActionCard, other: ActionCard) =>
  id === 'mover-thread' && other.id === 'criar-pasta' && args[1] === other.args[0]

/** The cards of a conversation that wait for the person's click. */
export const waiting = ({ lines }: Talk) =>
  lines.flatMap(line => (line.role === 'ai' ? line.actions : [])).filter(one => one.waits && one.status === 'proposta')

/**
 * Keeps an action back until the person clicks it, if it needs that, and answers whether it did. It keeps the thread that it was
 * meant for, and holds up nothing but what needs it.
 */
export const holdBack = (card: ActionCard, talk: Talk, request: Request): boolean => {
  const { aim } = request
  if (card.status !== 'proposta' || card.isAllowed) return false
  const others = waiting(talk)
  const maker = others.find(one => needs(card, one))
  if (maker) {
    maker.waits!.first!.push(card)
    return true
  }
  if (!mustBeSeen(card, talk, aim.thread)) return false
  // Models ask again for what they were told to leave.
  const isThere = others.some(
    one => one.id === card.id && one.waits!.aim.thread === aim.thread && same(one.args, card.args),
  )
  if (isThere) {
    for (const line of talk.lines) if (line.role === 'ai') line.actions = line.actions.filter(one => one !== card)
  } else card.waits = { ...request, aim: { ...aim }, first: [card] }
  return true
}
