import { callLocalLLM } from '../chat/client'
import type { ApiMessage } from '../chat/history'
import { fixRequest } from '../chat/request'
import { plainText } from '../content/plain'
import { state } from '../kernel/state'
import type { ChatMessage } from '../threads/message'
import type { Thread } from '../threads/thread'

/** The words of a message. A card's are those that the model reads in its place. */
const wordsOf = ({ promptText, isHtml, content = '' }: ChatMessage) =>
  (promptText ?? (isHtml ? plainText(content) : content)).replace(/\s+/g, ' ').trim()

/** What people and models said to each other, as far as it still counts. */
export const saidIn = (thread: Thread) =>
  thread.messages.filter(
    message =>
      ['user', 'ai'].includes(message.role) &&
      !message.inactive &&
      !message.isStreaming &&
      !message.isCofreBlock &&
      wordsOf(message),
  )

/** Messages as lines that name who speaks, each no longer than this. */
export const transcript = (messages: ChatMessage[], longest: number) =>
  messages
    .map(message => `${message.role === 'user' ? 'Usuário' : 'Assistente'}: ${wordsOf(message).slice(0, longest)}`)
    .join('\n')

let atHome = new AbortController()

/** Ends what goes on beside at a person's own server: it answers one after the other, and a prompt comes first. */
export const makeWay = () => {
  atHome.abort()
  atHome = new AbortController()
}

/** Whether a side job would hold nobody up. */
export const hasTime = (thread: Thread) =>
  !(state.isAiTyping || state.isCheckingChannel) || fixRequest(thread).channel === 'cloud'

/** Asks the thread's model for something that nobody waits for. */
export const askAside = (thread: Thread, messages: ApiMessage[]) => {
  const request = fixRequest(thread)
  return callLocalLLM(messages, request, request.channel === 'local' ? atHome.signal : undefined)
}
