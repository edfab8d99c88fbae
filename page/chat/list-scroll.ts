const READ_SCROLL_PX_POR_SEG = 50
/** Time constant with which the list moves to a message that it will follow, in ms. */
const EASE_MS = 50

/** How long browsers take at most to start scrolling after a wheel or key event, in ms. Some start with a single pixel. */
const SCROLL_START_MS = 200
/** How soon a list notes its uppermost text again after a change, in ms. */
const PLACE_MS = 150
/** How long after its last scroll event a list counts as still, in ms. Safari only has an event for that since 2025. */
const SCROLL_END_MS = 200
const SCROLL_KEYS = ['ArrowUp', 'ArrowDown', 'PageUp', 'PageDown', 'Home', 'End', ' ']

/** Controls how a list scrolls. It follows its end only while the person has it in view, and their own scrolling always wins. */
export const newScroll = () => {
  let list: HTMLElement | null = null
  let atEnd = true
  let lastTop = 0
  /** When the list last moved to its end, which is further down after each stretch of messages that becomes visible. */
  let movedToEndAt = 0
  /** The person presses on the list, perhaps to select text, or has just begun to scroll: it must not move by itself. */
  let isHeld = false
  let startTimer = 0
  /** The message that the list follows at reading pace. Even one that is complete at once is scrolled to first (`arrived`). */
  let reading: { frame: number; arrived: boolean; ended: boolean; continueHere(): void } | null = null
  /** The person has just sent something, and will be taken to its answer, whatever is added before that. */
  let isAwaitingAnswer = false
  /** The end of the last message was visible when something was added unasked. */
  let wasEndVisible = false
  /** The uppermost text that is visible, its distance from the list's upper edge, and its height. */
  let place: { text: Element; offset: number; height: number } | null = null
  let isPlaceOutdated = false
  let width = 0
  /**
   * The list's upper margin in px. It makes up for changes of height above the visible part while the list scrolls: setting
   * `scrollTop` would end smooth scrolling, and on an iPhone also a swipe.
   */
  let margin = 0
  let marginTimer = 0

  const maxScrollTop = () => list!.scrollHeight - list!.clientHeight

  /** How many px of the messages lie below the visible part, not counting the space that is always kept at the end. */
  const below = () =>
    maxScrollTop() - list!.scrollTop - Number.parseFloat(getComputedStyle(list!.firstElementChild!).paddingBottom) + 12

  /**
   * Shows the button to the end if there is more below. At the end, turns off the browser's scroll anchoring: when something
   * above shrinks, that would move the list up, as if the person had scrolled.
   */
  const updateMarks = () => {
    if (!list) return
    list.parentElement!.classList.toggle('away', !atEnd && below() > 40)
    if (!reading) list.style.overflowAnchor = atEnd && !isHeld ? 'none' : ''
  }

  const scrollToEnd = () => {
    if (maxScrollTop() - list!.scrollTop > 1) movedToEndAt = performance.now()
    list!.scrollTop = maxScrollTop()
  }

  /** The distance from the list's upper edge to the row's text, in px. */
  const offsetOf = (row: Element) => {
    const frame = list!.getBoundingClientRect()
    // With CSS zoom, `scrollTop` and rectangles count different pixels.
    return ((row.getBoundingClientRect().top - frame.top) * list!.offsetHeight) / frame.height + 2
  }

  const notePlace = () => {
    isPlaceOutdated = false
    // A hidden list has no width.
    if (!list?.clientWidth) return
    // The phone may have been turned a moment ago.
    keepPlace()
    const { top } = list.getBoundingClientRect()
    const uppermostIn = (part: Element): Element => {
      const next = [...part.children].find(child => child.getBoundingClientRect().bottom > top)
      // A bold word may be far below the paragraph's first visible line.
      return next && getComputedStyle(next).display !== 'inline' ? uppermostIn(next) : part
    }
    const text = uppermostIn(list)
    place = { text, offset: offsetOf(text), height: text.getBoundingClientRect().height }
  }
  const notePlaceSoon = () => {
    if (!isPlaceOutdated) setTimeout(notePlace, PLACE_MS)
    isPlaceOutdated = true
  }

  /**
   * Keeps the text that is being read in its place when the lines become longer or shorter, as on a phone that is turned. Not all
   * browsers do, and none does if other styles apply at the new width.
   */
  const keepPlace = () => {
    const { clientWidth } = list!
    if (!clientWidth || clientWidth === width) return
    width = clientWidth
    if (!place?.text.isConnected || (reading ? !reading.arrived : atEnd)) return
    const { text, offset, height } = place
    // Of a long paragraph that begins further up, the same share stays there.
    const share = offset < 0 ? text.getBoundingClientRect().height / height : 1
    list!.scrollTop += offsetOf(text) - offset * share
    // Nobody has scrolled: the place stays the same, however often the phone is turned.
    lastTop = list!.scrollTop
    reading?.continueHere()
  }

  const keepToEnd = () => {
    if (!list) return
    if (list.clientWidth === width) notePlaceSoon()
    else keepPlace()
    if (atEnd && !reading && !isHeld) scrollToEnd()
    updateMarks()
  }

  /** The height of all that is in the list, in px. */
  const contentHeight = () => {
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

  const stopFollowing = () => {
    if (!reading) return
    const { frame } = reading
    cancelAnimationFrame(frame)
    reading = null
    freeHeight()
    // A list that hasn't set off yet may begin again, when a message gets a new row.
    atEnd = (atEnd && !frame) || (!!list && maxScrollTop() - list.scrollTop < 24)
    dropMarginLater()
    updateMarks()
  }

  const setMargin = (px: number) => {
    margin = px
    ;(list!.firstElementChild as HTMLElement).style.marginTop = `${px}px`
  }

  /** Replaces the margin by scrolling, once the list is still or its beginning comes into view. */
  const dropMarginLater = () => {
    clearTimeout(marginTimer)
    if (!margin) return
    const isAtStart = list!.scrollTop <= Math.max(margin, 0)
    marginTimer = window.setTimeout(
      () => {
        if (!list || reading) return
        const top = list.scrollTop - margin
        setMargin(0)
        list.scrollTop = top
        lastTop = list.scrollTop
      },
      isAtStart ? 0 : SCROLL_END_MS,
    )
  }

  const handleScroll = () => {
    // The list may have become shorter than where it stood, which isn't a way to its end.
    keepPlace()
    dropMarginLater()
    const top = list!.scrollTop
    // Events for the list's own moves come late, perhaps when the person has taken over already.
    if (top === lastTop) return
    notePlaceSoon()
    const isUp = top < lastTop
    // Only scrolling up, or following a message, leaves the end: the list may also grow while the person does nothing. Right
    // before it follows a message, WebKit may move it up by some pixels, which only counts if the person scrolls.
    if (maxScrollTop() - top < (isHeld && isUp ? 1 : 24)) atEnd = true
    else if (reading?.frame || (isUp && (isHeld || !reading))) atEnd = false
    if (isUp) wasEndVisible = false
    lastTop = top
    updateMarks()
  }

  /** Stops following: the person scrolls, until the next message begins. */
  const yieldToPerson = () => {
    if (!reading) return
    stopFollowing()
    atEnd = false
    lastTop = list!.scrollTop
  }

  const hold = () => {
    isHeld = true
    yieldToPerson()
    updateMarks()
  }
  const release = () => {
    isHeld = false
    updateMarks()
  }

  /** Following the end would cancel smooth scrolling before it has moved, so the list holds still for a moment. */
  const holdBriefly = () => {
    hold()
    clearTimeout(startTimer)
    // By the next frame, the browser has reported how far it has scrolled, however late it is.
    startTimer = window.setTimeout(() => {
      requestAnimationFrame(() => {
        release()
        keepToEnd()
      })
    }, SCROLL_START_MS)
  }
  const handleKey = ({ key, target }: KeyboardEvent) => {
    if (SCROLL_KEYS.includes(key) && !(target as Element).matches('input, select, textarea')) holdBriefly()
  }

  let detach: (() => void) | undefined

  return {
    /** Gets the element of a new list, which starts at its newest message, or undefined when the element was removed. */
    attach(element: HTMLElement | undefined) {
      detach?.()
      detach = undefined
      stopFollowing()
      list = element ?? null
      atEnd = true
      lastTop = 0
      place = null
      margin = 0
      isHeld = false
      isAwaitingAnswer = false
      if (!element) return
      const listeners = new AbortController()
      const { signal } = listeners
      const sizes = new ResizeObserver(keepToEnd)
      sizes.observe(element)
      sizes.observe(element.firstElementChild!)
      element.addEventListener('scroll', handleScroll, { passive: true, signal })
      element.addEventListener('wheel', holdBriefly, { passive: true, signal })
      element.addEventListener('touchmove', holdBriefly, { passive: true, signal })
      element.addEventListener('keydown', handleKey, { signal })
      element.addEventListener('pointerdown', hold, { passive: true, signal })
      addEventListener('pointerup', release, { signal })
      addEventListener('pointercancel', release, { signal })
      detach = () => {
        sizes.disconnect()
        listeners.abort()
      }
    },

    /** Follows the end from the next change on. */
    followEnd() {
      stopFollowing()
      atEnd = true
      isAwaitingAnswer = true
    },

    goToEnd() {
      stopFollowing()
      atEnd = true
      scrollToEnd()
    },

    /** Scrolls a message to the middle, or its beginning to the top if it is taller than the list. */
    goTo(message: Element) {
      stopFollowing()
      atEnd = false
      place = null
      const frame = list!.getBoundingClientRect()
      const distance = Math.abs(message.getBoundingClientRect().top - frame.top)
      const scrollSmoothly = () =>
        message.scrollIntoView({ behavior: 'smooth', block: message.clientHeight < frame.height ? 'center' : 'start' })
      if (distance < 3 * frame.height) return scrollSmoothly()
      // What lies in between isn't laid out, so the message's position is only known once it is visible.
      message.scrollIntoView({ block: 'center' })
      requestAnimationFrame(() => requestAnimationFrame(scrollSmoothly))
    },

    /**
     * Draws a part of the list, which may change its height. What is visible below it stays in place: Safari has no scroll
     * anchoring for that.
     */
    drawInPlace(part: HTMLElement, draw: () => void) {
      const end = () => offsetOf(part) + part.offsetHeight
      if (!list || CSS.supports('overflow-anchor', 'auto') || end() > 0) return draw()
      const before = end()
      // A list that became too short for a moment would scroll.
      keepHeight()
      draw()
      setMargin(margin + before - end())
      if (!reading) freeHeight()
      dropMarginLater()
    },

    /** To be called before something is added unasked: the visible part stays where it is. */
    holdScroll() {
      wasEndVisible = !!list && !reading && !isAwaitingAnswer && below() < 0
      if (!reading && !isAwaitingAnswer && performance.now() - movedToEndAt > 500) atEnd = false
    },

    /** To be called after something was added unasked: if the end was visible before, scrolls just enough to show it again. */
    settleScroll() {
      if (list && wasEndVisible && !isHeld && below() > 0) list.scrollBy({ top: below(), behavior: 'smooth' })
      wasEndVisible = false
    },

    /**
     * Follows a message that has just begun. The prompt stays visible until the message needs the space; from there on, the list
     * scrolls at reading pace, however fast the text comes. Ends with the message or as soon as the person scrolls, and doesn't
     * start while they read further up.
     */
    follow(row: Element) {
      stopFollowing()
      const continueHere = () => {
        position = list!.scrollTop
        noteStep()
      }
      const following = { frame: 0, arrived: false, ended: false, continueHere }
      reading = following
      isAwaitingAnswer = false
      const isMotionReduced = matchMedia('(prefers-reduced-motion: reduce)').matches
      let position = 0
      let last = 0
      /** The height in the last frame. Keeping another one costs a layout, so that is only done after a change. */
      let height = 0
      /** Where the last step left the list and the row in it. */
      let lastStep = { top: 0, place: 0 }
      const noteStep = () => {
        lastStep = { top: list!.scrollTop, place: offsetOf(row) }
      }

      /** Whether the person has scrolled. If the text above changed its height, or the list became too short, they haven't. */
      const hasPersonScrolled = (place: number) =>
        Math.abs(place - lastStep.place) > 1 &&
        Math.abs(list!.scrollTop - lastStep.top) > 1 &&
        (list!.scrollTop > lastStep.top || list!.scrollTop < maxScrollTop() - 1)

      const step = (time: number) => {
        if (reading !== following || !list) return
        if (!row.isConnected) return stopFollowing()
        const before = height
        height = contentHeight()
        if (height < before) freeHeight()
        const place = offsetOf(row)
        if (hasPersonScrolled(place)) return yieldToPerson()
        // Until the list has arrived at the message, scroll anchoring would undo its moves when something above shrinks.
        list.style.overflowAnchor = following.arrived ? '' : 'none'
        const elapsed = last ? Math.min(time - last, 100) : 0
        last = time
        if (!following.arrived) {
          const top = list.scrollTop + place
          const goal = Math.min(top, maxScrollTop())
          position += (goal - position) * (isMotionReduced ? 1 : 1 - Math.exp(-elapsed / EASE_MS))
          if (goal - position < 1) position = goal
          following.arrived = position === top
          if (following.ended && position === goal) following.arrived = true
        } else if (!isMotionReduced)
          position = Math.min(position + (elapsed / 1000) * READ_SCROLL_PX_POR_SEG, maxScrollTop())
        list.scrollTop = position
        noteStep()
        if (following.arrived && following.ended) return stopFollowing()
        if (height !== before) keepHeight()
        following.frame = requestAnimationFrame(step)
      }
      setTimeout(() => {
        if (reading !== following) return
        if (!list || !atEnd || !row.isConnected) return stopFollowing()
        continueHere()
        following.frame = requestAnimationFrame(step)
      }, 80)
    },

    /** To be called when the message is complete: the list stays where it is. */
    endFollowing() {
      if (reading?.arrived) stopFollowing()
      else if (reading) reading.ended = true
    },
  }
}
