const READ_SCROLL_PX_POR_SEG = 50
/** How quickly the list goes after what grows, in ms. */
const EASE = 50

/** How long browsers take at most to begin what a wheel or a key asks for, in ms. Some glide there, a pixel at first. */
const BEGINS = 200
const SCROLL_KEYS = ['ArrowUp', 'ArrowDown', 'PageUp', 'PageDown', 'Home', 'End', ' ']

/** How a list scrolls. It keeps to its end only while the person is there; their own scrolling always wins. */
export const newScroll = () => {
  let list: HTMLElement | null = null
  let atEnd = true
  let lastTop = 0
  /** When it last moved to its end, which goes further down with each stretch that comes into sight. */
  let arriving = 0
  /** Somebody presses on the list, perhaps to mark words, or has just begun to scroll: it stands still. */
  let held = false
  let begun = 0
  /** A message that the list leads the reader through. One that ended at once is still brought into sight. */
  let reading: { frame: number; arrived: boolean; ended: boolean } | null = null
  /** The person has just sent something: whatever else comes before its answer begins, they are brought there. */
  let awaiting = false
  /** The end of the last message was in sight when something was added that nobody waited for. */
  let endSeen = false

  const limit = () => list!.scrollHeight - list!.clientHeight

  /** How much of the messages lies below what is in sight. Some room is always kept below them. */
  const below = () =>
    limit() - list!.scrollTop - Number.parseFloat(getComputedStyle(list!.firstElementChild!).paddingBottom) + 12

  /**
   * Shows whether there is more below. At its end, the list is kept there: if the browser kept some message in its place, the
   * list would go up when what is above becomes lower, as it does when a person scrolls.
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

  /** What all in the list takes of its height. */
  const filled = () => {
    let height = 0
    for (const part of list!.firstElementChild!.children) height += (part as HTMLElement).offsetHeight
    return height
  }

  /**
   * While the list leads, it is never lower than in the last frame before all is laid out: WebKit lays out words that are drawn
   * anew as if they were gone at first, and would take a list that stands at its end back by their lines.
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
    // Browsers tell late where the list was led, maybe once the person has taken over.
    if (top === lastTop) return
    const isUp = top < lastTop
    // Only a way up leaves the end, or being led: the list also grows away from under a reader who did nothing.
    if (limit() - top < (held && isUp ? 1 : 24)) atEnd = true
    else if (isUp || reading?.frame) atEnd = false
    if (isUp) endSeen = false
    lastTop = top
    mark()
  }

  /** From here on the person scrolls, until the next message begins. */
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

  /** What follows the end would stop a browser that glides before it has gone anywhere. */
  const beginToScroll = () => {
    hold()
    clearTimeout(begun)
    // The frame then tells where the browser has come by now, however late it is.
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

  /** How far the row's text begins below the list's upper edge. */
  const placeOf = (row: Element) => {
    const frame = list!.getBoundingClientRect()
    // The page may be enlarged, and the list counts its own pixels.
    return ((row.getBoundingClientRect().top - frame.top) * list!.offsetHeight) / frame.height + 2
  }

  let end: (() => void) | undefined

  return {
    /** Takes the elements of a list that was just made, or none when they have gone. It begins at its newest message. */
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

    /** Keeps to the end from the next change on. */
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

    /** Brings a message to the middle, or the beginning of one that is higher than the list. */
    goTo(message: Element) {
      leave()
      atEnd = false
      const frame = list!.getBoundingClientRect()
      const way = Math.abs(message.getBoundingClientRect().top - frame.top)
      const glide = () =>
        message.scrollIntoView({ behavior: 'smooth', block: message.clientHeight < frame.height ? 'center' : 'start' })
      if (way < 3 * frame.height) return glide()
      // What lies between is not laid out, so its place is known only once it is in sight.
      message.scrollIntoView({ block: 'center' })
      requestAnimationFrame(() => requestAnimationFrame(glide))
    },

    /** Something is about to be added that nobody waits for: what is in sight stays where it is. */
    standStill() {
      endSeen = !!list && !reading && !awaiting && below() < 0
      if (!reading && !awaiting && performance.now() - arriving > 500) atEnd = false
    },

    /** It was added: an end that was in sight and is no more comes back, no further than it has to. */
    settle() {
      if (list && endSeen && !held && below() > 0) list.scrollBy({ top: below(), behavior: 'smooth' })
      endSeen = false
    },

    /**
     * Leads the reader through a message that has just begun. What was asked stays in sight until the message needs the room;
     * from there on the list moves at reading pace, however fast the text comes. It ends with the message, or as soon as
     * anybody else scrolls; and it does not begin while the person reads further up.
     */
    lead(row: Element) {
      leave()
      const mine = { frame: 0, arrived: false, ended: false }
      reading = mine
      awaiting = false
      const isCalm = matchMedia('(prefers-reduced-motion: reduce)').matches
      let position = 0
      let last = 0
      /** Each change of the height that is kept has the browser lay out the list once more. */
      let height = 0
      /** Where this left the list and the row in it. */
      let left = { top: 0, place: 0 }
      const note = () => {
        left = { top: list!.scrollTop, place: placeOf(row) }
      }

      /** Not so when the text above took another height, or the list became too short for where it stood. */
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
        // On the way there, the browser would take the list back to where it stood before something above became lower.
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

    /** The message is complete: the list stays where it is. */
    endLead() {
      if (reading?.arrived) leave()
      else if (reading) reading.ended = true
    },
  }
}
