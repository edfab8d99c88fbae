import { icon, iconButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import type { ChatMessage } from '../threads/message'
import { activeThread, type Thread } from '../threads/thread'
import { banner, dismissRestoreBanner, restoreAllMessages } from './actions'
import { bubble, bubbleContext, getAILabel, kindOf } from './bubble'
import { threadKindChooser } from './kind-chooser'
import { newList } from './list'
import { type MessageList, scrollToMessage } from './message-lists'
import { typingDots } from './progress'
import { fillPrompt } from './prompt'
import { statusOf } from './status'
import { messageText } from './transcript'
import { isWaitingForChannel } from './turn'

/** A message's estimated height in px, by the length of its text. */
const likelyHeight = ({ role, content = '', inactive, isWorkspaceContext }: ChatMessage) => {
  if (isWorkspaceContext) return 0
  if (inactive) return 40
  const text = Math.ceil(content.length / 80) * 26
  return role === 'ai' ? 120 + text * 1.15 : 80 + text
}

/**
 * The values that a bubble depends on; null if it has to be redrawn each time, like a feature's card or the notice with the
 * connection test. The texts of a reply that is being written are left out: `growing-text.ts` draws them.
 */
const bubbleDependencies = (thread: Thread, message: ChatMessage, at: number) => {
  if (message.isCofreBlock || kindOf(message)) return null
  const { isStreaming, reasoning } = message
  const fields = isStreaming ? [!!reasoning] : Object.values(message)
  return [isStreaming, ...Object.values(bubbleContext(thread, message, at)), ...fields]
}

const statusLines = (thread: Thread) => {
  const views = statusOf(thread).map(({ view }) => view)
  if (isWaitingForChannel(thread) && !thread.messages.at(-1)?.isStreaming) views.push(typing)
  return views.map(view => html`<div class="line">${view()}</div>`)
}

/** Shown below the messages while the thread's channel to a model is being checked. */
const typing = () => html`<div class="bubble ai typing">
  <div class="row who"><strong>${getAILabel()}</strong></div>
  ${typingDots()}
</div>`

const restoreBanner = (thread: Thread) => {
  const hidden = thread.messages.filter(message => message.inactive).length
  if (!hidden || banner._restoreBannerDismissed) return nothing
  const label = t('{n} mensagem(ns) ocultada(s) — clique para restaurar tudo', { n: hidden })
  return html`<div class="line">
    <div class="minor restore-all-banner">
      <button class="row" @click=${() => restoreAllMessages(thread)}>${icon('history')}${label}</button>
      ${iconButton('x', t('Fechar aviso'), dismissRestoreBanner, { look: 'restore-banner-x' })}
    </div>
  </div>`
}

/** Creates the list of a thread's messages. */
const newConversation = (thread: Thread): MessageList<ChatMessage> =>
  newList<ChatMessage>({
    thread,
    fillPrompt: text => fillPrompt(text, thread),
    messages: () => thread.messages,
    row: (message, at) => bubble(message, at, thread),
    dependencies: (message, at) => bubbleDependencies(thread, message, at),
    height: likelyHeight,
    words: message => (message.inactive || message.isWorkspaceContext ? '' : messageText(message)),
    grows: ({ role, isStreaming }) => role === 'ai' && !!isStreaming,
    below: () => [restoreBanner(thread), threadKindChooser(thread), statusLines(thread)],
  })

let openList: MessageList<ChatMessage> | undefined

/** The messages of the open thread, for any screen. */
export const messageList = () => {
  const thread = activeThread()
  if (!thread) return nothing
  if (openList?.thread !== thread) openList = newConversation(thread)
  return openList.view()
}

/** Scrolls to a message and highlights it for a moment. */
export const navigateToFavorite = (thread: Thread, at: number) => {
  const message = thread.messages[at]
  if (!message || message.inactive) return
  for (const found of scrollToMessage(thread, message)) {
    found?.classList.add('found')
    setTimeout(() => found?.classList.remove('found'), 2000)
  }
}
