import { plainText } from '../content/plain'
import { services } from '../kernel/services'
import { type ChatMessage, hasFailed } from '../threads/message'
import type { Thread } from '../threads/thread'

/** The words of a message. A card's are those that the model reads in its place. */
export const wordsOf = ({ promptText, isHtml, content = '' }: ChatMessage) =>
  (!isHtml && content) || (promptText ?? plainText(content))

/** What people and models said to each other, as far as it still counts. */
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

/** The same for a model. Where others read its answer, it is told no more than what they have read. */
export const heardIn = (thread: Thread) => {
  const said = saidIn(thread)
  return services.coop?.heard(thread, said) ?? said
}

/** Which of a thread's summaries counts now: where a room hears the answer, that of what it knows. */
export const memoryIn = (thread: Thread) => (services.coop?.roomOf(thread) ? 'coopResumo' : 'autoResumo')

/** What was summed up of a thread for its model. */
export const memoryOf = (thread: Thread | null) => thread?.[memoryIn(thread)]?.texto?.trim() ?? ''

/** Messages as lines that name who speaks, each no longer than this. */
export const transcript = (messages: ChatMessage[], longest: number, assistant = 'Assistente') =>
  messages
    .map(message => {
      const words = wordsOf(message).replace(/\s+/g, ' ').trim()
      return `${message.role === 'user' ? 'Usuário' : assistant}: ${words.slice(0, longest)}`
    })
    .join('\n')
