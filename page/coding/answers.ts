import { askEngine } from './engine'
import type { PermissionCard, QuestionCard } from './message'

/** Answers to what an agent waits for. Each card knows its session, whatever shows meanwhile. */

export const answerPermission = ({ pedido }: PermissionCard, reply: 'once' | 'always' | 'reject') => {
  const { id: request, sessionID: id } = pedido
  return askEngine('POST /api/session/{id}/permission/{request}/reply', { id, request }, { reply })
}

/** Without answers the agent decides by itself. */
export const answerQuestion = ({ pedido }: QuestionCard, answers: string[][] | null) => {
  const { id: request, sessionID: id } = pedido
  return answers
    ? askEngine('POST /api/session/{id}/question/{request}/reply', { id, request }, { answers })
    : askEngine('POST /api/session/{id}/question/{request}/reject', { id, request }, {})
}
