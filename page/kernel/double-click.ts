/**
 * Many people click twice where once is enough. When the first click moved or replaced what it met, the second would
 * act on something that nobody chose: the next thread, or a dialog that has just opened. So it does nothing.
 */
const met = ({ target }: Event) => (target as Element).closest?.('button') ?? target

let first: EventTarget | null = null
let strays = false

addEventListener(
  'mousedown',
  event => {
    if (event.detail < 2) first = met(event)
    strays = met(event) !== first
  },
  true,
)
addEventListener(
  'click',
  event => {
    if (!strays || event.detail < 2) return
    event.preventDefault()
    event.stopImmediatePropagation()
  },
  true,
)

/** A key that is held repeats itself, and acts only on what it was pressed on. */
let held: EventTarget | null = null
addEventListener(
  'keydown',
  event => {
    if (event.key !== 'Enter') return
    if (!event.repeat) held = event.target
    else if (event.target !== held) {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
  },
  true,
)
