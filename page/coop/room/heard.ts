import { briefings } from '../../chat/history'
import { state } from '../../kernel/state'
import type { ChatMessage } from '../../threads/message'
import type { Thread } from '../../threads/thread'
import { known, roomOf } from './marks'

/** Messages of a thread as a model gets them: where a room hears the answer, exactly what its people know. */
export const heard = (thread: Thread, messages: ChatMessage[]): ChatMessage[] => {
  const room = roomOf(thread)
  return room ? known(room, messages).filter(({ inactive }) => !inactive) : messages
}

/**
 * Who may read what a model answers in a thread, now or once they are back: its person alone, people of their company, or
 * others too. The model draws on no more than they all may read.
 */
export const readersOf = (thread: Thread | null): 'self' | 'company' | 'others' => {
  const room = roomOf(thread)
  if (!room) return 'self'
  const { coopSession: session, colleagues } = state
  if (session?.room?.code !== room || !session.isPeopled) return 'others'
  const others = session.participants.filter(({ id }) => id !== session.selfId)
  const company = new Set(colleagues?.list?.map(({ uid }) => `u_${uid}`))
  // Whoever is alone there waits for somebody, who reads it too.
  return others.length && others.every(({ id }) => company.has(id)) ? 'company' : 'others'
}

export const othersRead = (thread: Thread | null) => readersOf(thread) !== 'self'

// Of a file that stayed with somebody else the model knows the name alone, and would make up the rest.
briefings.add({
  name: 'room-files',
  order: 20,
  text: thread =>
    roomOf(thread) && heard(thread, thread.messages).some(({ content }) => content?.startsWith('📎 '))
      ? 'Uma linha com "📎" e um nome diz que alguém anexou um arquivo cujo conteúdo você não recebeu. Não suponha o que ele diz ou mostra: se a pergunta depender dele, peça que quem o tem o anexe a um prompt e pergunte.'
      : undefined,
})
