/*
 * Announcements for screen readers: one short sentence for each thing that waits for the person, for each failure, and for the
 * end of something awaited. Text that grows while it arrives, such as an answer, isn't announced.
 */

let region: { host: Element; lines: Element } | undefined

const newRegion = () => {
  const host = document.createElement('div')
  host.className = 'heard'
  const lines = document.createElement('div')
  lines.setAttribute('aria-live', 'polite')
  // The page shows the same text elsewhere. In a closed shadow root, text searches and selections don't find it twice.
  host.attachShadow({ mode: 'closed' }).append(lines)
  return { host, lines }
}

/** Where the region has to be: in an open dialog, if there is one, since screen readers then ignore everything else. */
const regionParent = () =>
  document.activeElement?.closest('dialog:modal') ??
  [...document.querySelectorAll('dialog:modal')].at(-1) ??
  document.body

/** In ms. Screen readers only learn of changes in a live region, so it has to be on the page, empty, for a moment before. */
const REGION_DELAY_MS = 150
/** In ms. After that a line is removed, so that nobody comes across it while reading the page. */
const LINE_LIFETIME_MS = 10_000

let waiting: string[] = []
let timer = 0

const addWaitingLines = () => {
  timer = 0
  region ??= newRegion()
  const { host, lines } = region
  const parent = regionParent()
  if (host.parentElement !== parent) {
    lines.replaceChildren()
    parent.append(host)
    timer = window.setTimeout(addWaitingLines, REGION_DELAY_MS)
    return
  }
  for (const text of waiting) {
    const line = document.createElement('p')
    line.textContent = text
    lines.append(line)
    setTimeout(() => line.remove(), LINE_LIFETIME_MS)
  }
  waiting = []
}

/** Has screen readers say a sentence, which must be translated already. */
export const announce = (text: string) => {
  if (!text || waiting.includes(text)) return
  waiting.push(text)
  if (!timer) timer = window.setTimeout(addWaitingLines, REGION_DELAY_MS)
}
