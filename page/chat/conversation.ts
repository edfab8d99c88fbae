import { icon, iconButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import type { ChatMessage } from '../threads/message'
import { activeThread, type Thread } from '../threads/thread'
import { banner, dismissRestoreBanner, restoreAllMessages } from './actions'
import { besideOf, bubble, getAILabel, kindOf } from './bubble'
import { threadKindChooser } from './kind-chooser'
import { newList } from './list'
import { typingDots } from './progress'
import { fillPrompt } from './prompt'
import { goTo, type List } from './shown'
import { statusOf } from './status'
import { wordsOf } from './transcript'
import { asksForChannel } from './turn'

/** A message's estimated height in px, by the length of its text. */
const likelyHeight = ({ role, content = '', inactive, isWorkspaceContext }: ChatMessage) => {
  if (isWorkspaceContext) return 0
  if (inactive) return 40
  const text = Math.ceil(content.length / 80) * 26
  return role === 'ai' ? 120 + text * 1.15 : 80 + text
}

/**
 * The values that a bubble depends on; null if it has to be redrawn each time, as cards of features and the notice with the
 * connection test. The texts of a reply that is being written are left out: `live.ts` draws them.
 */
const traits = (thread: Thread, message: ChatMessage, at: number) => {
  if (message.isCofreBlock || kindOf(message)) return null
  const { isStreaming, reasoning } = message
  const own = isStreaming ? [!!reasoning] : Object.values(message)
  return [isStreaming, ...Object.values(besideOf(thread, message, at)), ...own]
}

const statusLines = (thread: Thread) => {
  const views = statusOf(thread).map(({ view }) => view)
  if (asksForChannel(thread) && !thread.messages.at(-1)?.isStreaming) views.push(typing)
  return views.map(view => html`<div class="line">${view()}</div>`)
}

/** Shown below the messages while the thread waits to hear if its channel is open. */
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
const newConversation = (thread: Thread): List<ChatMessage> =>
  newList<ChatMessage>({
    thread,
    fillPrompt: text => fillPrompt(text, thread),
    messages: () => thread.messages,
    row: (message, at) => bubble(message, at, thread),
    from: (message, at) => traits(thread, message, at),
    height: likelyHeight,
    words: message => (message.inactive || message.isWorkspaceContext ? '' : wordsOf(message)),
    grows: ({ role, isStreaming }) => role === 'ai' && !!isStreaming,
    below: () => [restoreBanner(thread), threadKindChooser(thread), statusLines(thread)],
  })

let open: List<ChatMessage> | undefined

/** The messages of the open thread, for any screen. */
export const messageList = () => {
  const thread = activeThread()
  if (!thread) return nothing
  if (open?.thread !== thread) open = newConversation(thread)
  return open.view()
}

/** Scrolls to a message and highlights it for a moment. */
export const navigateToFavorite = (thread: Thread, at: number) => {
  const message = thread.messages[at]
  if (!message || message.inactive) return
  for (const found of goTo(thread, message)) {
    found?.classList.add('found')
    setTimeout(() => found?.classList.remove('found'), 2000)
  }
}
