import type { TourStep } from './tour-steps'

/** Distances in px: from the explained element to the highlight and to the text, and from the text to the window's edge. */
const HIGHLIGHT_GAP = 6
const TEXT_GAP = 14
const EDGE_GAP = 12

const clampLeft = (left: number, tip: DOMRect) => Math.max(EDGE_GAP, Math.min(left, innerWidth - tip.width - EDGE_GAP))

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
    top: top - HIGHLIGHT_GAP,
    left: left - HIGHLIGHT_GAP,
    width: width + 2 * HIGHLIGHT_GAP,
    height: height + 2 * HIGHLIGHT_GAP,
  })
  const tipBox = tip.getBoundingClientRect()
  const lowest = innerHeight - EDGE_GAP - tipBox.height
  const place = [bottom + TEXT_GAP, top - TEXT_GAP - tipBox.height].find(place => place >= EDGE_GAP && place <= lowest)
  // If the element fills the window, the text goes inside it, near the bottom, where it hides the least.
  const inside = { top: Math.max(EDGE_GAP, lowest - 3 * EDGE_GAP), left: left + (width - tipBox.width) / 2 }
  const position = place === undefined ? inside : { top: place, left }
  setLengths(tip, { top: position.top, left: clampLeft(position.left, tipBox) })
}
