import { askEngine } from './engine'
import type { PermissionCard, QuestionCard } from './message'

/** Sends the person's answers to the engine. Each card names its session, whichever project is on the screen. */

export const answerPermission = ({ pedido }: PermissionCard, reply: 'once' | 'always' | 'reject') => {
  const { id: request, sessionID: id } = pedido
  return askEngine('POST /api/session/{id}/permission/{request}/reply', { id, request }, { reply })
}

/** Null in place of the answers lets the agent decide by itself. */
export const answerQuestion = ({ pedido }: QuestionCard, answers: string[][] | null) => {
  const { id: request, sessionID: id } = pedido
  return answers
    ? askEngine('POST /api/session/{id}/question/{request}/reply', { id, request }, { answers })
    : askEngine('POST /api/session/{id}/question/{request}/reject', { id, request }, {})
}
