import './list.css'
import { ref } from 'lit-html/directives/ref.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { displayKey } from '../kernel/appearance'
import { iconButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { draw, html, nothing } from '../kernel/markup'
import { runCardAction } from './cards'
import type { ActionContext } from './code-actions'
import { drawPendingText } from './growing-text'
import { newScroll } from './list-scroll'
import { addList, type MessageList, removeList } from './message-lists'

/** What a list shows. Its messages may be any objects, if each stays the same object while it changes. */
interface Listing<Message extends object> extends ActionContext {
  /** The current messages, the oldest first. */
  messages(): readonly Message[]
  /** Renders a message. */
  row(message: Message, at: number): unknown
  /**
   * The values that `row` depends on, by default all fields of the message. It is redrawn when one has changed, or each time if
   * this returns null.
   */
  dependencies?(message: Message, at: number): unknown[] | null
  /** A message's estimated height in px, so that the scroll bar is right before the message is drawn. */
  height?(message: Message): number
  /** A message's plain text, for lists that may have thousands of messages. */
  words?(message: Message): string
  /** How many messages make a stretch, which is drawn and laid out at once. Lists of low messages take more. */
  stretchLength?: number
  /** Whether a message is being written. If it begins while the list is open, the list follows it. */
  grows?(message: Message): boolean
  /** Whatever is shown below the messages. */
  below?(): unknown
}

/** The element of a message. */
interface Row {
  element: HTMLElement
  /** The values that it was last drawn from. */
  drawnFrom: unknown[]
  grew: boolean
}

/**
 * A number of consecutive messages. Stretches far from the visible part aren't laid out, and are only drawn once the page is idle
 * or they come near.
 */
interface Stretch {
  element: HTMLElement
  /** Whether the stretch is visible or close to that. The others are only redrawn when they come near. */
  near: boolean
  /** Until it is drawn for the first time, the stretch has an estimated height. */
  drawn: boolean
}

/** The approximate height of a message with long code, in px. Such code is folded, whatever its length. */
const FOLDED_HEIGHT_PX = 400

/** Creates a list for one place on the page. */
export const newList = <Message extends object>(listing: Listing<Message>): MessageList<Message> => {
  const { row: view, height = () => 60, stretchLength = 8, grows = () => false, thread } = listing
  const dependenciesOf = listing.dependencies ?? (Object.values as (message: Message) => unknown[])
  const scroll = newScroll()
  /** The element that holds the stretches. */
  let stretchHost: Element | null = null
  let stretches: Stretch[] = []
  let rows = new WeakMap<Message, Row>()
  let observer: IntersectionObserver
  /** The list is being drawn for the first time. */
  let isOpening = false
  let followed: Message | null = null
  /** The `displayKey` settings that the list was last drawn with. */
  let display = ''

  const follow = (message: Message) => {
    const row = rows.get(message)
    if (!row) return
    followed = message
    scroll.follow(row.element)
  }

  const messagesIn = (place: number) => listing.messages().slice(place * stretchLength, (place + 1) * stretchLength)

  /** Adding hundreds of elements is faster as one HTML text. */
  const addStretches = (host: Element, count: number) => {
    let html = ''
    for (let place = stretches.length; place < count; place++) {
      const total = messagesIn(place).reduce((sum, message) => sum + height(message), 0)
      html += `<div class="stretch" style="height: ${total}px; contain-intrinsic-block-size: auto ${total}px"></div>`
    }
    host.insertAdjacentHTML('beforeend', html)
    for (const element of [...host.children].slice(stretches.length) as HTMLElement[]) {
      observer.observe(element)
      stretches.push({ element, near: false, drawn: false })
    }
  }

  const rowOf = (message: Message) => {
    let row = rows.get(message)
    if (!row) {
      row = { element: document.createElement('div'), drawnFrom: [], grew: false }
      row.element.className = 'line'
      rows.set(message, row)
    }
    return row
  }

  const drawRow = (row: Row, message: Message, at: number) => {
    const begins = !row.grew && grows(message)
    row.grew = grows(message)
    if (begins && !isOpening) follow(message)
    const dependencies = dependenciesOf(message, at)
    const values = [at, display, ...(dependencies ?? [])]
    if (
      dependencies &&
      values.length === row.drawnFrom.length &&
      values.every((value, index) => value === row.drawnFrom[index])
    )
      return
    row.drawnFrom = values
    draw(row.element, view(message, at))
  }

  const drawStretch = (place: number) => {
    const { element, drawn } = stretches[place]
    // A stretch that was never drawn may hold the plain text of its messages.
    if (!drawn) element.textContent = ''
    stretches[place].drawn = true
    element.style.height = ''
    const first = place * stretchLength
    const messages = messagesIn(place)
    messages.forEach((message, offset) => {
      const row = rowOf(message)
      if (element.children[offset] !== row.element) element.insertBefore(row.element, element.children[offset] ?? null)
      drawRow(row, message, first + offset)
    })
    while (element.children.length > messages.length) element.lastChild!.remove()
  }

  /** A message's plain text, about where the message will be. */
  const wordsOf = (message: Message) => {
    const place = document.createElement('p')
    place.style.height = `${height(message)}px`
    place.textContent = listing.words!(message)
    return place
  }

  /**
   * Draws the other stretches while the page is idle, newest first, so that the browser's search finds their text. A phone only
   * gets plain text: with thousands of drawn messages, typing would become slow.
   */
  const drawRest = (host: Element, from = stretches.length - 1) =>
    requestIdleCallback(deadline => {
      if (host !== stretchHost || !host.isConnected) return
      const words = listing.words && matchMedia('(hover: none)').matches
      let place = Math.min(from, stretches.length - 1)
      for (; place >= 0 && deadline.timeRemaining() > 5; place--) {
        if (stretches[place].drawn) continue
        if (words) stretches[place].element.replaceChildren(...messagesIn(place).map(wordsOf))
        else drawStretch(place)
      }
      if (place >= 0) drawRest(host, place)
    })

  const drawMessages = (host?: Element) => {
    if (!host) return
    const messages = listing.messages()
    isOpening = host !== stretchHost
    stretchHost = host
    display = displayKey()
    const count = Math.ceil(messages.length / stretchLength)
    // When somebody joins a room, its messages arrive together after the thread has opened.
    const hasManyNew = count > stretches.length + 1
    for (const { element } of stretches.splice(count)) element.remove()
    if (stretches.length < count) addStretches(host, count)
    // People see the end first. The heights are estimates, so this draws enough to fill the screen for sure.
    let end = count
    for (let room = 1.5 * screen.height; end && room > 0; ) {
      for (const message of messagesIn(--end)) room -= Math.min(height(message), FOLDED_HEIGHT_PX)
    }
    stretches.forEach(({ near }, place) => {
      if (near || place >= end) drawStretch(place)
    })
    if (followed && !grows(followed)) {
      followed = null
      scroll.endFollowing()
    }
    if (isOpening || hasManyNew) drawRest(host)
    isOpening = false
  }

  /** Paper shows every message, also those that nobody has scrolled to yet. */
  const drawAll = () => {
    for (const place of stretches.keys()) drawStretch(place)
  }

  /** Gets the list's scrolling element, or none when that was removed. */
  const attach = (element?: Element) => {
    observer?.disconnect()
    removeEventListener('beforeprint', drawAll)
    scroll.attach(element as HTMLElement | undefined)
    stretchHost = null
    stretches = []
    rows = new WeakMap()
    followed = null
    if (!element) return removeList(list)
    addList(list)
    addEventListener('beforeprint', drawAll)
    // Draws stretches just before they become visible.
    observer = new IntersectionObserver(
      entries => {
        for (const { target, isIntersecting } of entries) {
          const place = stretches.findIndex(({ element }) => element === target)
          if (place < 0) continue
          stretches[place].near = isIntersecting
          if (!isIntersecting) target.classList.remove('near')
          else
            scroll.drawInPlace(target as HTMLElement, () => {
              drawStretch(place)
              target.classList.add('near')
            })
        }
        drawPendingText()
      },
      { root: element, rootMargin: '1200px 0px' },
    )
  }

  const handleAction = (event: Event) => runCardAction(event, listing)

  const list: MessageList<Message> = {
    thread,
    view: () =>
      // With `repeat`, another list in this place gets new elements, and `attach` is told that the old ones are removed.
      repeat(
        [list],
        one => one,
        () => html`<div class="messages-place">
          <section class="messages" tabindex="0" aria-label="Conversa" @click=${handleAction} @change=${handleAction} ${ref(attach)}>
            <div class="lines" @contentvisibilityautostatechange=${{ handleEvent: drawPendingText, capture: true }}>
              <div ${ref(place => drawMessages(place))}></div>
              ${listing.below?.() ?? nothing}
            </div>
          </section>
          ${iconButton('arrow-down', t('Ir para o fim da conversa'), scroll.goToEnd, { look: 'to-newest' })}
        </div>`,
      ),
    followEnd: scroll.followEnd,
    holdScroll: scroll.holdScroll,
    settleScroll: scroll.settleScroll,
    followMessage: follow,
    goTo(message) {
      const at = listing.messages().indexOf(message)
      if (at < 0 || !stretchHost) return
      drawStretch(Math.floor(at / stretchLength))
      const { element } = rowOf(message)
      const place = element.querySelector('[data-message-index]') ?? element
      scroll.goTo(place)
      return place
    },
  }
  return list
}
