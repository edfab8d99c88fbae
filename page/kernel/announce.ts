/*
 * What people who hear the page are told: one short sentence for each thing that waits for them, for each failure, and for the
 * end of what they waited for. What grows as it comes, such as an answer, is silent: they read it when they want to.
 */

let region: { host: Element; lines: Element } | undefined

const newRegion = () => {
  const host = document.createElement('div')
  host.className = 'heard'
  const lines = document.createElement('div')
  lines.setAttribute('aria-live', 'polite')
  // Closed: what is said here stands on the page already, where searching and marking find it once.
  host.attachShadow({ mode: 'closed' }).append(lines)
  return { host, lines }
}

/** While a dialog is open, nothing beside it is heard. */
const placeOf = () =>
  document.activeElement?.closest('dialog:modal') ??
  [...document.querySelectorAll('dialog:modal')].at(-1) ??
  document.body

/** In ms. Browsers tell what changes in a region, so it has to stand there, empty, for a moment before. */
const SOON = 150
/** By then everything was handed on, and nobody comes upon it later. */
const OVER = 10_000

let waiting: string[] = []
let timer = 0

const speak = () => {
  timer = 0
  region ??= newRegion()
  const { host, lines } = region
  const place = placeOf()
  if (host.parentElement !== place) {
    lines.replaceChildren()
    place.append(host)
    timer = window.setTimeout(speak, SOON)
    return
  }
  for (const text of waiting) {
    const line = document.createElement('p')
    line.textContent = text
    lines.append(line)
    setTimeout(() => line.remove(), OVER)
  }
  waiting = []
}

/** Says a sentence to those who hear the page. It is translated already. */
export const announce = (text: string) => {
  if (!text || waiting.includes(text)) return
  waiting.push(text)
  if (!timer) timer = window.setTimeout(speak, SOON)
}
