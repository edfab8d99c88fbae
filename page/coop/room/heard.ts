import { state } from '../../kernel/state'
import type { ChatMessage } from '../../threads/message'
import type { Thread } from '../../threads/thread'
import { places } from './arriving'
import { wasBrought } from './messages'
import { isShared, readable } from './record'
import { isOnThread } from './session'

/** The session with other people that runs on a thread. */
const sessionOf = (thread: Thread | null) => {
  const { coopSession: session } = state
  return isOnThread(session) && session.thread === thread && !session.simulated ? session : null
}

/** Whether others read what is answered in a thread. Then the model is told nothing of it that they can't read. */
export const othersRead = (thread: Thread | null) => !!sessionOf(thread)

/**
 * Messages of a thread as the room that runs on it knows them, for a model whose answer everybody reads. What a member wrote
 * alone in their copy is not among them. Only what the person sent into the room with a prompt goes along whole: its files,
 * and what tools did for it.
 */
export const heard = (thread: Thread, messages: ChatMessage[]): ChatMessage[] => {
  const session = sessionOf(thread)
  if (!session) return messages
  let isAskedThere = false
  return messages.flatMap(message => {
    const { mid, role, coopAuthor, coopReplyTo, coopName, failure } = message
    if (role === 'user' && !message.isWorkspaceContext) isAskedThere = coopAuthor === session.selfId
    if (isAskedThere && role !== 'ai') return message
    const place = places.get(mid)
    const belongs = coopAuthor || coopReplyTo || wasBrought(session, message)
    if (message.inactive || !(place || (belongs && isShared(message)))) return []
    // Everybody writes in the same plan.
    if (message.estrutura) return message
    return { mid, role, coopName, failure, content: place?.text ?? readable(message) }
  })
}
