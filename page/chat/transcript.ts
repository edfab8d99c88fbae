import { plainText } from '../content/plain'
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

/** Messages as lines that name who speaks, each no longer than this. */
export const transcript = (messages: ChatMessage[], longest: number, assistant = 'Assistente') =>
  messages
    .map(message => {
      const words = wordsOf(message).replace(/\s+/g, ' ').trim()
      return `${message.role === 'user' ? 'Usuário' : assistant}: ${words.slice(0, longest)}`
    })
    .join('\n')
