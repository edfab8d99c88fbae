import { briefings } from '../../chat/history'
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

// Of a file that stayed with somebody else the model knows the name alone, and would make up the rest.
briefings.add({
  name: 'room-files',
  order: 20,
  text: thread =>
    othersRead(thread) && heard(thread, thread.messages).some(({ content }) => content?.startsWith('📎 '))
      ? 'Uma linha com "📎" e um nome diz que alguém anexou um arquivo cujo conteúdo você não recebeu. Não suponha o que ele diz ou mostra: se a pergunta depender dele, peça que quem o tem o anexe a um prompt e pergunte.'
      : undefined,
})
