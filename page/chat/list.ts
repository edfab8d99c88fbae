import './list.css'
import { ref } from 'lit-html/directives/ref.js'
import { repeat } from 'lit-html/directives/repeat.js'
import { display } from '../kernel/appearance'
import { iconButton } from '../kernel/icon'
import { t } from '../kernel/language'
import { draw, html, nothing } from '../kernel/markup'
import { carryOut } from './cards'
import type { Surroundings } from './code-actions'
import { newScroll } from './list-scroll'
import { catchUp } from './live'
import { addList, type List, removeList } from './shown'

/** What a list shows. Its messages are any records, of which each stays the same object while it changes. */
interface Listing<Message extends object> extends Surroundings {
  /** The messages as they stand now, the oldest first. */
  messages(): readonly Message[]
  /** How one of them looks. */
  row(message: Message, at: number): unknown
  /**
   * What that depends on: a message is drawn again when one of these has changed. Null for one that is drawn each time.
   * Without this, it depends on the message's fields.
   */
  from?(message: Message, at: number): unknown[] | null
  /** How high it will probably be, in px, so that the scroll bar tells the truth before a message is drawn. */
  height?(message: Message): number
  /** What it says, for lists that may have thousands. */
  words?(message: Message): string
  /** How many that follow each other are drawn and laid out together: more of them where they are low. */
  together?: number
  /** Whether it is being written: the reader is led through one that begins before their eyes. */
  grows?(message: Message): boolean
  /** What stands below the messages. */
  below?(): unknown
}

/** A message's place in the list. */
interface Row {
  element: HTMLElement
  /** What it was last drawn from. */
  from: unknown[]
  grew: boolean
}

/** Some messages that follow each other. What is far from sight is neither drawn nor laid out, one stretch at a time. */
interface Stretch {
  element: HTMLElement
  /** Whether it is in sight, or soon may be. The others are drawn again when they come near. */
  near: boolean
  /** Until it is drawn for the first time, it is only as high as it will probably be. */
  drawn: boolean
}

/** About how high a message with long code is, which is folded whatever its length, in px. */
const FOLDED = 400

/** Makes a list for one place of the page, with a state of its own. */
export const newList = <Message extends object>(listing: Listing<Message>): List<Message> => {
  const { row: view, height = () => 60, together = 8, grows = () => false, thread } = listing
  const from = listing.from ?? (Object.values as (message: Message) => unknown[])
  const scroll = newScroll()
  /** Where the stretches stand. */
  let lines: Element | null = null
  let stretches: Stretch[] = []
  let rows = new WeakMap<Message, Row>()
  let sight: IntersectionObserver
  /** Its messages are drawn for the first time. */
  let isOpening = false
  let led: Message | null = null
  /** How everything was shown when the list was last drawn. */
  let shown = ''

  const lead = (message: Message) => {
    const row = rows.get(message)
    if (!row) return
    led = message
    scroll.lead(row.element)
  }

  const messagesIn = (place: number) => listing.messages().slice(place * together, (place + 1) * together)

  /** Hundreds of them are there quicker as one text. */
  const addStretches = (list: Element, count: number) => {
    let html = ''
    for (let place = stretches.length; place < count; place++) {
      const high = messagesIn(place).reduce((sum, message) => sum + height(message), 0)
      html += `<div class="stretch" style="height: ${high}px; contain-intrinsic-block-size: auto ${high}px"></div>`
    }
    list.insertAdjacentHTML('beforeend', html)
    for (const element of [...list.children].slice(stretches.length) as HTMLElement[]) {
      sight.observe(element)
      stretches.push({ element, near: false, drawn: false })
    }
  }

  const rowOf = (message: Message) => {
    let row = rows.get(message)
    if (!row) {
      row = { element: document.createElement('div'), from: [], grew: false }
      row.element.className = 'line'
      rows.set(message, row)
    }
    return row
  }

  const drawRow = (row: Row, message: Message, at: number) => {
    const begins = !row.grew && grows(message)
    row.grew = grows(message)
    if (begins && !isOpening) lead(message)
    const own = from(message, at)
    const now = [at, shown, ...(own ?? [])]
    if (own && now.length === row.from.length && now.every((value, trait) => value === row.from[trait])) return
    row.from = now
    draw(row.element, view(message, at))
  }

  const drawStretch = (place: number) => {
    const { element, drawn } = stretches[place]
    // A stretch that was never drawn may hold the words of its messages alone.
    if (!drawn) element.textContent = ''
    stretches[place].drawn = true
    element.style.height = ''
    const first = place * together
    const messages = messagesIn(place)
    messages.forEach((message, offset) => {
      const row = rowOf(message)
      if (element.children[offset] !== row.element) element.insertBefore(row.element, element.children[offset] ?? null)
      drawRow(row, message, first + offset)
    })
    while (element.children.length > messages.length) element.lastChild!.remove()
  }

  /** Stands about where the message will. */
  const wordsOf = (message: Message) => {
    const place = document.createElement('p')
    place.style.height = `${height(message)}px`
    place.textContent = listing.words!(message)
    return place
  }

  /**
   * Fills in the rest while the page has nothing to do, newest first: the browser's own search finds it then. A phone gets
   * the words alone, since with thousands of messages drawn it would take its time for each key.
   */
  const drawRest = (list: Element, from = stretches.length - 1) =>
    requestIdleCallback(deadline => {
      if (list !== lines || !list.isConnected) return
      const words = listing.words && matchMedia('(hover: none)').matches
      let place = Math.min(from, stretches.length - 1)
      for (; place >= 0 && deadline.timeRemaining() > 5; place--) {
        if (stretches[place].drawn) continue
        if (words) stretches[place].element.replaceChildren(...messagesIn(place).map(wordsOf))
        else drawStretch(place)
      }
      if (place >= 0) drawRest(list, place)
    })

  const drawMessages = (list?: Element) => {
    if (!list) return
    const messages = listing.messages()
    isOpening = list !== lines
    lines = list
    shown = display()
    const count = Math.ceil(messages.length / together)
    for (const { element } of stretches.splice(count)) element.remove()
    if (stretches.length < count) addStretches(list, count)
    // The end is what people see first: as much of it as surely fills their screen, since the heights are a guess.
    let end = count
    for (let room = 1.5 * screen.height; end && room > 0; ) {
      for (const message of messagesIn(--end)) room -= Math.min(height(message), FOLDED)
    }
    stretches.forEach(({ near }, place) => {
      if (near || place >= end) drawStretch(place)
    })
    if (led && !grows(led)) {
      led = null
      scroll.endLead()
    }
    if (isOpening) drawRest(list)
    isOpening = false
  }

  /** Takes the element that it scrolls in, or none when its place has gone. */
  const begin = (element?: Element) => {
    sight?.disconnect()
    scroll.begin(element as HTMLElement | undefined)
    lines = null
    stretches = []
    rows = new WeakMap()
    led = null
    if (!element) return removeList(list)
    addList(list)
    // Draws what comes near before it is in sight.
    sight = new IntersectionObserver(
      entries => {
        for (const { target, isIntersecting } of entries) {
          const place = stretches.findIndex(({ element }) => element === target)
          if (place < 0) continue
          stretches[place].near = isIntersecting
          if (isIntersecting) drawStretch(place)
        }
      },
      { root: element, rootMargin: '1200px 0px' },
    )
  }

  const act = (event: Event) => carryOut(event, listing)

  const list: List<Message> = {
    thread,
    view: () =>
      // Another list in its place has elements of its own, and only a row that is taken out tells `begin` that it goes.
      repeat(
        [list],
        one => one,
        () => html`<div class="messages-place">
          <section class="messages" tabindex="0" aria-label="Conversa" @click=${act} @change=${act} ${ref(begin)}>
            <div class="lines" @contentvisibilityautostatechange=${{ handleEvent: catchUp, capture: true }}>
              <div ${ref(place => drawMessages(place))}></div>
              ${listing.below?.() ?? nothing}
            </div>
          </section>
          ${iconButton('arrow-down', t('Ir para o fim da conversa'), scroll.goToEnd, { look: 'to-newest' })}
        </div>`,
      ),
    followEnd: scroll.followEnd,
    standStill: scroll.standStill,
    settle: scroll.settle,
    lead,
    goTo(message) {
      const at = listing.messages().indexOf(message)
      if (at < 0 || !lines) return
      drawStretch(Math.floor(at / together))
      const { element } = rowOf(message)
      const place = element.querySelector('[data-message-index]') ?? element
      scroll.goTo(place)
      return place
    },
  }
  return list
}
