import './list.css'
import { keyed } from 'lit-html/directives/keyed.js'
import { ref } from 'lit-html/directives/ref.js'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { draw, html, nothing } from '../kernel/markup'
import { state } from '../kernel/state'
import { isWrittenElsewhere } from '../threads/elsewhere'
import { type ChatMessage, hasFailed } from '../threads/message'
import { activeThread, type Thread } from '../threads/thread'
import { dismissRestoreBanner, restoreAllMessages } from './actions'
import { askerOf, bubble, getAILabel, kindOf } from './bubble'
import { carryOut } from './cards'
import { threadKindChooser } from './kind-chooser'
import * as scroll from './list-scroll'
import { catchUp } from './live'
import { statusOf } from './status'

/** A message's place in the list. */
interface Row {
  element: HTMLElement
  /** What it was last drawn from. */
  from: unknown[]
  /** It showed a reply of which nothing came. */
  failed?: boolean
  /** Whom the reply is for. Who comes back to a room learns it late, and it stays when the room closes. */
  asker?: string
}

/** Some messages that follow each other. What is far from sight is neither drawn nor laid out, one stretch at a time. */
interface Stretch {
  element: HTMLElement
  /** Whether it is in sight, or soon may be. The others are drawn again when they come near. */
  near: boolean
  /** Until it is drawn for the first time, it is only as high as it will probably be. */
  drawn: boolean
}
const LENGTH = 8

let lines: HTMLElement | null = null
/** Its messages are drawn for the first time. */
let isOpening = false
let stretches: Stretch[] = []
let rows = new WeakMap<ChatMessage, Row>()
let sight: IntersectionObserver

/** Roughly, from the length of its text, so that the scroll bar tells the truth before a message is drawn. */
const likelyHeight = ({ role, content = '', inactive }: ChatMessage) => {
  if (inactive) return 40
  const text = Math.ceil(content.length / 80) * 26
  return role === 'ai' ? 120 + text * 1.15 : 80 + text
}

const newStretch = (messages: ChatMessage[]): Stretch => {
  const element = document.createElement('div')
  element.className = 'stretch'
  const height = messages.reduce((sum, message) => sum + likelyHeight(message), 0)
  element.style.height = `${height}px`
  element.style.containIntrinsicBlockSize = `auto ${height}px`
  sight.observe(element)
  return { element, near: false, drawn: false }
}

/** What a bubble is drawn from. While a reply arrives its texts are left out: they are drawn as they grow. */
const traits = (message: ChatMessage, at: number, thread?: Thread, loved?: boolean) => {
  const around = [at, thread?.ratings[at], loved, state.i18nLang, message.isStreaming, isWrittenElsewhere(message)]
  return message.isStreaming ? [...around, !!message.reasoning] : [...around, ...Object.values(message)]
}

/** Cards of features change without their message changing, and so does the notice that tests a connection. */
const drawsItself = (message: ChatMessage) => message.isCofreBlock || !!kindOf(message)

/** The places of the thread's favourites. */
const lovedPlaces = (thread?: Thread) => new Set(thread?.favorites.map(favorite => favorite.messageIndex))

/** A reply that begins before the reader's eyes: they are led through it, for as long as they leave the scrolling to the list. */
let led: ChatMessage | null = null

const lead = (message: ChatMessage) => {
  led = message
  scroll.startReadingScroll(() => rows.get(message)?.element)
}

/** The person has answered what a reply asked of them, and is led on to it. */
export const leadOn = () => {
  const last = state.currentChatMessages.at(-1)
  if (!last?.isStreaming) return
  scroll.followEnd()
  lead(last)
}

const drawStretch = (place: number, thread = activeThread(), loved = lovedPlaces(thread)) => {
  const { element } = stretches[place]
  stretches[place].drawn = true
  element.style.height = ''
  const first = place * LENGTH
  const messages = state.currentChatMessages.slice(first, first + LENGTH)
  messages.forEach((message, offset) => {
    const at = first + offset
    let row = rows.get(message)
    const isFirst = !row || row.failed
    if (!row) {
      row = { element: document.createElement('div'), from: [] }
      row.element.className = 'line'
      rows.set(message, row)
    }
    row.failed = hasFailed(message)
    if (isFirst && message.isStreaming && message.role === 'ai' && !isOpening) lead(message)
    if (element.children[offset] !== row.element) element.insertBefore(row.element, element.children[offset] ?? null)
    row.asker = askerOf(message) || row.asker
    const from = [row.asker, ...traits(message, at, thread, loved.has(at))]
    const same = from.length === row.from.length && from.every((value, trait) => value === row.from[trait])
    if (same && !drawsItself(message)) return
    row.from = from
    draw(row.element, bubble(message, at, thread, loved.has(at)))
  })
  while (element.children.length > messages.length) element.lastChild!.remove()
}

/** Draws what comes near before it is in sight. */
const watch = (root: HTMLElement) =>
  new IntersectionObserver(
    entries => {
      for (const { target, isIntersecting } of entries) {
        const place = stretches.findIndex(({ element }) => element === target)
        if (place < 0) continue
        stretches[place].near = isIntersecting
        if (isIntersecting) drawStretch(place)
      }
    },
    { root, rootMargin: '1500px 0px' },
  )

const whenIdle = (run: (deadline: { timeRemaining(): number }) => void) =>
  'requestIdleCallback' in window ? requestIdleCallback(run) : setTimeout(() => run({ timeRemaining: () => 8 }), 50)

/** Draws the rest while the page has nothing to do, newest first: the browser's own search finds it then. */
const drawRest = (list: HTMLElement) =>
  whenIdle(deadline => {
    if (list !== lines || !list.isConnected) return
    let place = stretches.length - 1
    for (; place >= 0 && deadline.timeRemaining() > 5; place--) if (!stretches[place].drawn) drawStretch(place)
    if (place >= 0) drawRest(list)
  })

const drawMessages = (list: HTMLElement) => {
  const messages = state.currentChatMessages
  const thread = activeThread()
  const loved = lovedPlaces(thread)
  const isNew = list !== lines
  if (isNew) {
    lines = list
    stretches = []
    rows = new WeakMap()
    isOpening = true
  }
  const count = Math.ceil(messages.length / LENGTH)
  for (const { element } of stretches.splice(count)) element.remove()
  while (stretches.length < count) {
    const first = stretches.length * LENGTH
    stretches.push(newStretch(messages.slice(first, first + LENGTH)))
    list.append(stretches.at(-1)!.element)
  }
  // The end is what people see first.
  stretches.forEach(({ near }, place) => {
    if (near || place > count - 3) drawStretch(place, thread, loved)
  })
  isOpening = false
  if (led && !led.isStreaming) {
    led = null
    scroll.stopReadingScroll()
  }
  if (isNew) drawRest(list)
}

const statusLines = () => {
  const thread = activeThread()
  const views = statusOf(thread).map(({ view }) => view)
  if (thread && state.isCheckingChannel && state.answering === thread) views.push(typing)
  return views.map(view => html`<div class="line">${view()}</div>`)
}

/** Three moving dots at the end of a thread that waits for its first answer. */
const typing = () => html`<div class="bubble ai" id="typingIndicator">
  <div class="who"><strong>${getAILabel()}</strong></div>
  <div class="typing-dots" role="status" aria-label="gerando...">
    <i class="typing-dot"></i><i class="typing-dot"></i><i class="typing-dot"></i>
  </div>
</div>`

const restoreBanner = () => {
  const hidden = state.currentChatMessages.filter(message => message.inactive).length
  if (!hidden || state._restoreBannerDismissed) return nothing
  const label = t('{n} mensagem(ns) ocultada(s) — clique para restaurar tudo', { n: hidden })
  return html`<div class="line">
    <div class="restore-all-banner" id="restoreAllBanner">
      <button @click=${restoreAllMessages}>${icon('history')}<span>${label}</span></button>
      <button class="icon restore-banner-x" title="Fechar aviso" aria-label="Fechar aviso" @click=${dismissRestoreBanner}>
        ${icon('x')}
      </button>
    </div>
  </div>`
}

/**
 * The open conversation. It scrolls itself and fills what is left of a column (`display: flex; flex-direction: column;
 * height: 100%`), with the prompt box under it.
 */
export const messageList = () =>
  keyed(
    state.activeThreadId,
    html`<div class="messages-place">
      <section id="messages" tabindex="0" aria-label="Conversa" @click=${carryOut} @change=${carryOut} ${ref(begin)}>
        <div class="lines" @contentvisibilityautostatechange=${{ handleEvent: catchUp, capture: true }}>
          <div ${ref(list => list && drawMessages(list as HTMLElement))}></div>
          ${restoreBanner()} ${threadKindChooser()} ${statusLines()}
        </div>
      </section>
      <button class="icon to-newest" title="Ir para o fim da conversa" aria-label="Ir para o fim da conversa" @click=${scroll.goToEnd}>
        ${icon('arrow-down')}
      </button>
    </div>`,
  )

const begin = (element?: Element) => {
  if (!element) return
  sight?.disconnect()
  sight = watch(element as HTMLElement)
  scroll.scrollList(element as HTMLElement, element.firstElementChild!)
}

/** Brings a message into sight and marks it for a moment. */
export const navigateToFavorite = (at: number) => {
  const message = state.currentChatMessages[at]
  if (!message || message.inactive) return
  drawStretch(Math.floor(at / LENGTH))
  const found = rows.get(message)?.element.querySelector('[data-message-index]')
  if (!found) return
  scroll.goTo(found)
  found.classList.add('found')
  setTimeout(() => found.classList.remove('found'), 2000)
}
