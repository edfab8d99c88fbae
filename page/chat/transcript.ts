import { beginning } from '../../common/text'
import { plainText } from '../content/plain'
import { services } from '../kernel/services'
import { type ChatMessage, hasFailed } from '../threads/message'
import type { Thread } from '../threads/thread'

/** The text of a message. For a card, it is the text that models read instead. That of a plan isn't HTML, even with `isHtml`. */
export const messageText = ({ promptText, isHtml, estrutura, content = '' }: ChatMessage) =>
  ((!isHtml || !!estrutura) && content) || (promptText ?? plainText(content))

/** The messages of people and models, without hidden, unfinished and failed ones. */
export const conversationOf = (thread: Thread) =>
  thread.messages.filter(
    message =>
      ['user', 'ai'].includes(message.role) &&
      !message.inactive &&
      !message.isStreaming &&
      !message.isCofreBlock &&
      !hasFailed(message) &&
      /\S/.test(messageText(message)),
  )

/** The messages that a model gets of a thread: in a room, only those that its people have. */
export const conversationForModel = (thread: Thread) => {
  const conversation = conversationOf(thread)
  return services.coop?.messagesForModel(thread, conversation) ?? conversation
}

/** The field with the summary that counts now: a room has its own, of the messages that its people have. */
export const summaryField = (thread: Thread) => (services.coop?.roomOf(thread) ? 'coopResumo' : 'autoResumo')

/** The summary of a thread for its model. */
export const summaryOf = (thread: Thread | null) => thread?.[summaryField(thread)]?.texto?.trim() ?? ''

/** Messages as lines with their speaker, each cut to `maxChars` characters. */
export const transcript = (messages: ChatMessage[], maxChars: number, assistant = 'Assistente') =>
  messages
    .map(message => {
      const text = messageText(message).replace(/\s+/g, ' ').trim()
      return `${message.role === 'user' ? 'Usuário' : assistant}: ${beginning(text, maxChars)}`
    })
    .join('\n')
