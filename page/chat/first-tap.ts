/**
 * The buttons of the touched message that were hidden when the finger came down. A tap shows them, as a mouse over the message does,
 * and browsers only then look for what it presses.
 */
let unseen: Element[] = []

/** A single star also stands for those that aren't shown yet. */
const isUnseen = (button: Element) =>
  !button.checkVisibility({ opacityProperty: true }) || button.matches('.bubble-rating:not(:hover, :focus-within) > *')

addEventListener(
  'pointerdown',
  ({ target, pointerType }) => {
    const line = pointerType !== 'mouse' && (target as Element).closest?.('.line')
    unseen = line ? [...line.querySelectorAll('.icon')].filter(isUnseen) : []
  },
  true,
)
addEventListener(
  'click',
  event => {
    const button = (event.target as Element).closest?.('.icon')
    // The clicks of keys and screen readers have no `detail`.
    if (button && event.detail && unseen.includes(button)) event.stopPropagation()
  },
  true,
)
