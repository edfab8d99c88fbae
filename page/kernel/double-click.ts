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
