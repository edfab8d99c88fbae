const READ_SCROLL_PX_POR_SEG = 50
/** Time constant with which the list moves to a message that it will follow, in ms. */
const EASE = 50

/** How long browsers take at most to start scrolling after a wheel or key event, in ms. Some start with a single pixel. */
const BEGINS = 200
const SCROLL_KEYS = ['ArrowUp', 'ArrowDown', 'PageUp', 'PageDown', 'Home', 'End', ' ']

/** Controls how a list scrolls. It follows its end only while the person has it in view, and their own scrolling always wins. */
export const newScroll = () => {
  let list: HTMLElement | null = null
  let atEnd = true
  let lastTop = 0
  /** When the list last moved to its end, which is further down after each stretch of messages that becomes visible. */
  let arriving = 0
  /** The person presses on the list, perhaps to select text, or has just begun to scroll: it must not move by itself. */
  let held = false
  let begun = 0
  /** The message that the list follows at reading pace. Even one that is complete at once is scrolled to first (`arrived`). */
  let reading: { frame: number; arrived: boolean; ended: boolean } | null = null
  /** The person has just sent something, and will be taken to its answer, whatever is added before that. */
  let awaiting = false
  /** The end of the last message was visible when something was added unasked. */
  let endSeen = false

  const limit = () => list!.scrollHeight - list!.clientHeight

  /** How many px of the messages lie below the visible part, not counting the space that is always kept at the end. */
  const below = () =>
    limit() - list!.scrollTop - Number.parseFloat(getComputedStyle(list!.firstElementChild!).paddingBottom) + 12

  /**
   * Shows the button to the end if there is more below. At the end, turns off the browser's scroll anchoring: when something
   * above shrinks, that would move the list up, as if the person had scrolled.
   */
  const mark = () => {
    if (!list) return
    list.parentElement!.classList.toggle('away', !atEnd && below() > 40)
    if (!reading) list.style.overflowAnchor = atEnd && !held ? 'none' : ''
  }

  const toEnd = () => {
    if (limit() - list!.scrollTop > 1) arriving = performance.now()
    list!.scrollTop = limit()
  }

  const keepToEnd = () => {
    if (!list) return
    if (atEnd && !reading && !held) toEnd()
    mark()
  }

  /** The height of all that is in the list, in px. */
  const filled = () => {
    let height = 0
    for (const part of list!.firstElementChild!.children) height += (part as HTMLElement).offsetHeight
    return height
  }

  /**
   * While following a message, the list keeps at least the height of the last frame. WebKit lays out redrawn text as if it was
   * gone at first, which would move a list at its end up by those lines.
   */
  const keepHeight = () => {
    const lines = list!.firstElementChild as HTMLElement
    lines.style.minHeight = `${lines.offsetHeight}px`
  }
  const freeHeight = () => {
    const lines = list?.firstElementChild as HTMLElement | undefined
    lines?.getBoundingClientRect()
    lines?.style.removeProperty('min-height')
  }

  const leave = () => {
    if (!reading) return
    cancelAnimationFrame(reading.frame)
    reading = null
    freeHeight()
    atEnd = !!list && limit() - list.scrollTop < 24
    mark()
  }

  const scrolled = () => {
    const top = list!.scrollTop
    // Events for the list's own moves come late, perhaps when the person has taken over already.
    if (top === lastTop) return
    const isUp = top < lastTop
    // Only scrolling up, or following a message, leaves the end: the list may also grow while the person does nothing.
    if (limit() - top < (held && isUp ? 1 : 24)) atEnd = true
    else if (isUp || reading?.frame) atEnd = false
    if (isUp) endSeen = false
    lastTop = top
    mark()
  }

  /** Stops following: the person scrolls, until the next message begins. */
  const takeOver = () => {
    if (!reading) return
    leave()
    atEnd = false
    lastTop = list!.scrollTop
  }

  const hold = () => {
    held = true
    takeOver()
    mark()
  }
  const letGo = () => {
    held = false
    mark()
  }

  /** Following the end would cancel smooth scrolling before it has moved, so the list holds still for a moment. */
  const beginToScroll = () => {
    hold()
    clearTimeout(begun)
    // By the next frame, the browser has reported how far it has scrolled, however late it is.
    begun = window.setTimeout(() => {
      requestAnimationFrame(() => {
        letGo()
        keepToEnd()
      })
    }, BEGINS)
  }
  const pressed = ({ key, target }: KeyboardEvent) => {
    if (SCROLL_KEYS.includes(key) && !(target as Element).matches('input, select, textarea')) beginToScroll()
  }

  /** The distance from the list's upper edge to the row's text, in px. */
  const placeOf = (row: Element) => {
    const frame = list!.getBoundingClientRect()
    // With CSS zoom, `scrollTop` and rectangles count different pixels.
    return ((row.getBoundingClientRect().top - frame.top) * list!.offsetHeight) / frame.height + 2
  }

  let end: (() => void) | undefined

  return {
    /** Gets the element of a new list, which starts at its newest message, or undefined when the element was removed. */
    begin(element: HTMLElement | undefined) {
      end?.()
      end = undefined
      leave()
      list = element ?? null
      atEnd = true
      lastTop = 0
      held = false
      awaiting = false
      if (!element) return
      const gone = new AbortController()
      const { signal } = gone
      const sizes = new ResizeObserver(keepToEnd)
      sizes.observe(element)
      sizes.observe(element.firstElementChild!)
      element.addEventListener('scroll', scrolled, { passive: true, signal })
      element.addEventListener('wheel', beginToScroll, { passive: true, signal })
      element.addEventListener('touchmove', beginToScroll, { passive: true, signal })
      element.addEventListener('keydown', pressed, { signal })
      element.addEventListener('pointerdown', hold, { passive: true, signal })
      addEventListener('pointerup', letGo, { signal })
      addEventListener('pointercancel', letGo, { signal })
      end = () => {
        sizes.disconnect()
        gone.abort()
      }
    },

    /** Follows the end from the next change on. */
    followEnd() {
      leave()
      atEnd = true
      awaiting = true
    },

    goToEnd() {
      leave()
      atEnd = true
      toEnd()
    },

    /** Scrolls a message to the middle, or its beginning to the top if it is higher than the list. */
    goTo(message: Element) {
      leave()
      atEnd = false
      const frame = list!.getBoundingClientRect()
      const way = Math.abs(message.getBoundingClientRect().top - frame.top)
      const glide = () =>
        message.scrollIntoView({ behavior: 'smooth', block: message.clientHeight < frame.height ? 'center' : 'start' })
      if (way < 3 * frame.height) return glide()
      // What lies in between isn't laid out, so the message's position is only known once it is visible.
      message.scrollIntoView({ block: 'center' })
      requestAnimationFrame(() => requestAnimationFrame(glide))
    },

    /** To be called before something is added unasked: the visible part stays where it is. */
    standStill() {
      endSeen = !!list && !reading && !awaiting && below() < 0
      if (!reading && !awaiting && performance.now() - arriving > 500) atEnd = false
    },

    /** To be called after something was added unasked: if the end was visible before, scrolls just enough to show it again. */
    settle() {
      if (list && endSeen && !held && below() > 0) list.scrollBy({ top: below(), behavior: 'smooth' })
      endSeen = false
    },

    /**
     * Follows a message that has just begun. The prompt stays visible until the message needs the space; from there on, the list
     * scrolls at reading pace, however fast the text comes. Ends with the message or as soon as the person scrolls, and doesn't
     * start while they read further up.
     */
    lead(row: Element) {
      leave()
      const mine = { frame: 0, arrived: false, ended: false }
      reading = mine
      awaiting = false
      const isCalm = matchMedia('(prefers-reduced-motion: reduce)').matches
      let position = 0
      let last = 0
      /** The height in the last frame. Keeping another one costs a layout, so that is only done after a change. */
      let height = 0
      /** Where the last step left the list and the row in it. */
      let left = { top: 0, place: 0 }
      const note = () => {
        left = { top: list!.scrollTop, place: placeOf(row) }
      }

      /** Whether the person has scrolled. If the text above changed its height, or the list became too short, they haven't. */
      const otherScrolled = (place: number) =>
        Math.abs(place - left.place) > 1 &&
        Math.abs(list!.scrollTop - left.top) > 1 &&
        (list!.scrollTop > left.top || list!.scrollTop < limit() - 1)

      const step = (time: number) => {
        if (reading !== mine || !list) return
        if (!row.isConnected) return leave()
        const before = height
        height = filled()
        if (height < before) freeHeight()
        const place = placeOf(row)
        if (otherScrolled(place)) return takeOver()
        // Until the list has arrived at the message, scroll anchoring would undo its moves when something above shrinks.
        list.style.overflowAnchor = mine.arrived ? '' : 'none'
        const passed = last ? Math.min(time - last, 100) : 0
        last = time
        if (!mine.arrived) {
          const top = list.scrollTop + place
          const goal = Math.min(top, limit())
          position += (goal - position) * (isCalm ? 1 : 1 - Math.exp(-passed / EASE))
          if (goal - position < 1) position = goal
          mine.arrived = position === top
          if (mine.ended && position === goal) mine.arrived = true
        } else if (!isCalm) position = Math.min(position + (passed / 1000) * READ_SCROLL_PX_POR_SEG, limit())
        list.scrollTop = position
        note()
        if (mine.arrived && mine.ended) return leave()
        if (height !== before) keepHeight()
        mine.frame = requestAnimationFrame(step)
      }
      setTimeout(() => {
        if (reading !== mine) return
        if (!list || !atEnd || !row.isConnected) return leave()
        position = list.scrollTop
        note()
        mine.frame = requestAnimationFrame(step)
      }, 80)
    },

    /** To be called when the message is complete: the list stays where it is. */
    endLead() {
      if (reading?.arrived) leave()
      else if (reading) reading.ended = true
    },
  }
}
