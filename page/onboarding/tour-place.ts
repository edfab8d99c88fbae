/** Between the light and what it shows, in px. */
const AROUND = 6
const TO_TIP = 14
const TO_EDGE = 12

const beside = (left: number, tip: DOMRect) => Math.max(TO_EDGE, Math.min(left, innerWidth - tip.width - TO_EDGE))

/** Puts the light on what the tour explains, and the text below it, or above where there is no room. */
export const placeTip = (anchor: string) => {
  const layer = document.getElementById('onbTour')
  if (!layer) return
  const [hole, tip] = layer.querySelectorAll<HTMLElement>('.tour-hole, .tour-tip')
  const element = document.querySelector(anchor)
  const box = element?.getBoundingClientRect()
  const isSeen = element?.checkVisibility({ visibilityProperty: true }) && box!.width >= 4 && box!.height >= 4
  layer.classList.toggle('middle', !isSeen)
  if (!isSeen) return
  // The size of all texts enlarges the page, and with it every length that is set here.
  const scale = layer.getBoundingClientRect().width / layer.offsetWidth
  const { top, left, width, height, bottom } = box!
  const put = (part: HTMLElement, lengths: Record<string, number>) => {
    for (const [name, length] of Object.entries(lengths)) part.style.setProperty(name, `${length / scale}px`)
  }
  put(hole, {
    top: top - AROUND,
    left: left - AROUND,
    width: width + 2 * AROUND,
    height: height + 2 * AROUND,
  })
  const size = tip.getBoundingClientRect()
  const below = bottom + TO_TIP
  const above = top - TO_TIP - size.height
  if (below + size.height <= innerHeight - TO_EDGE) put(tip, { top: below, left: beside(left, size) })
  else if (above >= TO_EDGE) put(tip, { top: above, left: beside(left, size) })
  // What fills the window has its text inside, where it hides the least.
  else
    put(tip, {
      top: Math.max(TO_EDGE, innerHeight - size.height - 4 * TO_EDGE),
      left: beside(left + (width - size.width) / 2, size),
    })
}
