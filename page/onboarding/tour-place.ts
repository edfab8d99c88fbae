import type { TourStep } from './tour-steps'

/** The distance between the highlight and its element, in px. */
const AROUND = 6
const TO_TIP = 14
const TO_EDGE = 12

const clampLeft = (left: number, tip: DOMRect) => Math.max(TO_EDGE, Math.min(left, innerWidth - tip.width - TO_EDGE))

const isSeen = (element: Element | null) => {
  const { width, height } = element?.getBoundingClientRect() ?? { width: 0, height: 0 }
  return width >= 4 && height >= 4 && element!.checkVisibility({ visibilityProperty: true })
}

/** Highlights the element that a step explains, and puts the text below it, or above if there is no room. */
export const placeTip = ({ anchor, within }: TourStep) => {
  const layer = document.getElementById('onbTour')
  if (!layer) return
  const [hole, tip] = layer.querySelectorAll<HTMLElement>('.tour-hole, .tour-tip')
  const element = [anchor, within].map(one => (one ? document.querySelector(one) : null)).find(isSeen)
  layer.classList.toggle('middle', !element)
  if (!element) return
  // The chosen text size zooms the page, and with it every length that is set here.
  const scale = layer.getBoundingClientRect().width / layer.offsetWidth
  const { top, left, width, height, bottom } = element.getBoundingClientRect()
  const setLengths = (part: HTMLElement, lengths: Record<string, number>) => {
    for (const [name, length] of Object.entries(lengths)) part.style.setProperty(name, `${length / scale}px`)
  }
  setLengths(hole, {
    top: top - AROUND,
    left: left - AROUND,
    width: width + 2 * AROUND,
    height: height + 2 * AROUND,
  })
  const tipBox = tip.getBoundingClientRect()
  const lowest = innerHeight - TO_EDGE - tipBox.height
  const place = [bottom + TO_TIP, top - TO_TIP - tipBox.height].find(place => place >= TO_EDGE && place <= lowest)
  // If the element fills the window, the text goes inside it, near the bottom, where it hides the least.
  const inside = { top: Math.max(TO_EDGE, lowest - 3 * TO_EDGE), left: left + (width - tipBox.width) / 2 }
  const position = place === undefined ? inside : { top: place, left }
  setLengths(tip, { top: position.top, left: clampLeft(position.left, tipBox) })
}
