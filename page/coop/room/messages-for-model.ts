import { featureInstructions } from '../../chat/history'
import { state } from '../../kernel/state'
import type { ChatMessage } from '../../threads/message'
import type { Thread } from '../../threads/thread'
import { messagesInRoom, roomOf } from './message-rooms'

/** The messages that a model may read for its answer. If the answer goes to a room, those are what the room has. */
export const messagesForModel = (thread: Thread, messages: ChatMessage[]): ChatMessage[] => {
  const room = roomOf(thread)
  return room ? messagesInRoom(room, messages).filter(({ inactive }) => !inactive) : messages
}

/**
 * Who can read an answer in a thread, at once or when they return: only this person, people of the same company, or others too.
 * The model may only use knowledge that all of them may read.
 */
export const readersOf = (thread: Thread | null): 'self' | 'company' | 'others' => {
  const room = roomOf(thread)
  if (!room) return 'self'
  const { coopSession: session, colleagues } = state
  if (session?.room?.code !== room || !session.hasParticipantList) return 'others'
  const others = session.participants.filter(({ id }) => id !== session.selfId)
  const company = new Set(colleagues?.list?.map(({ uid }) => `u_${uid}`))
  // Alone in a room, this person expects others, who will read the answer too.
  return others.length && others.every(({ id }) => company.has(id)) ? 'company' : 'others'
}

export const isReadByOthers = (thread: Thread | null) => readersOf(thread) !== 'self'

// Of other participants' files, the model only gets the names, and would make up the contents.
featureInstructions.add({
  name: 'room-files',
  order: 20,
  text: thread =>
    roomOf(thread) && messagesForModel(thread, thread.messages).some(({ content }) => content?.startsWith('📎 '))
      ? 'Uma linha com "📎" e um nome diz que alguém anexou um arquivo cujo conteúdo você não recebeu. Não suponha o que ele diz ou mostra: se a pergunta depender dele, peça que quem o tem o anexe a um prompt e pergunte.'
      : undefined,
})
