import { plainText } from '../content/plain'
import { services } from '../kernel/services'
import { type ChatMessage, hasFailed } from '../threads/message'
import type { Thread } from '../threads/thread'

/** The text of a message. For a card, it is the text that models read instead. */
export const wordsOf = ({ promptText, isHtml, content = '' }: ChatMessage) =>
  (!isHtml && content) || (promptText ?? plainText(content))

/** The messages of people and models, without hidden, unfinished and failed ones. */
export const saidIn = (thread: Thread) =>
  thread.messages.filter(
    message =>
      ['user', 'ai'].includes(message.role) &&
      !message.inactive &&
      !message.isStreaming &&
      !message.isCofreBlock &&
      !hasFailed(message) &&
      /\S/.test(wordsOf(message)),
  )

/** The messages that a model gets of a thread: in a room, only those that its people have. */
export const heardIn = (thread: Thread) => {
  const said = saidIn(thread)
  return services.coop?.heard(thread, said) ?? said
}

/** The field with the summary that counts now: a room has its own, of the messages that its people have. */
export const memoryIn = (thread: Thread) => (services.coop?.roomOf(thread) ? 'coopResumo' : 'autoResumo')

/** The summary of a thread for its model. */
export const memoryOf = (thread: Thread | null) => thread?.[memoryIn(thread)]?.texto?.trim() ?? ''

/** Messages as lines with their speaker, each cut to `longest` characters. */
export const transcript = (messages: ChatMessage[], longest: number, assistant = 'Assistente') =>
  messages
    .map(message => {
      const words = wordsOf(message).replace(/\s+/g, ' ').trim()
      return `${message.role === 'user' ? 'Usuário' : assistant}: ${words.slice(0, longest)}`
    })
    .join('\n')
