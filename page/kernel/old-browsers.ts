/*
 * What some of the oldest browsers that Velmora runs in (`target` in vite.config.ts) lack, in as few lines as do without it.
 * Each goes when all of them have it. Styles have theirs in old-browsers.css.
 */

// Safari.
self.requestIdleCallback ??= run =>
  window.setTimeout(() => {
    const end = performance.now() + 12
    run({ didTimeout: false, timeRemaining: () => Math.max(0, end - performance.now()) })
  }, 50)

// Safari: what reads PDF files takes streams this way, in a worker.
ReadableStream.prototype[Symbol.asyncIterator] ??= async function* (
  this: ReadableStream,
): AsyncGenerator<unknown, undefined> {
  const reader = this.getReader()
  for (let piece = await reader.read(); !piece.done; piece = await reader.read()) yield piece.value
  return undefined
}

/** A worker has no page. */
const hasPage = 'document' in globalThis

const words = hasPage ? document.createElement('p') : undefined
words?.setAttribute('contenteditable', 'plaintext-only')

/** Makes words editable where they stand. Firefox before 136 takes in how pasted ones look, too. */
export const EDITABLE = words?.contentEditable === 'plaintext-only' ? 'plaintext-only' : 'true'

const fitText = (field: HTMLElement) => {
  field.style.height = ''
  field.style.height = `${field.scrollHeight}px`
}
let sizes: ResizeObserver | undefined

/** Firefox and Safari of 2025 cut a text that is longer than its field, whatever `field-sizing` says. */
export const showWhole = (field?: Element) => {
  if (!(field instanceof HTMLElement) || CSS.supports('field-sizing', 'content')) return
  sizes ??= new ResizeObserver(all =>
    requestAnimationFrame(() => {
      for (const { target } of all) fitText(target as HTMLElement)
    }),
  )
  // Its bar would take room from the text.
  field.style.overflow = 'hidden'
  sizes.observe(field)
  field.oninput = () => fitText(field)
}

// Nor can they place anything right above the prompt box, which grows: they are told its height once somebody writes there.
if (hasPage && !CSS.supports('anchor-name', '--prompt')) {
  const heights = new ResizeObserver(([{ target }]) => {
    if (target.clientHeight)
      document.documentElement.style.setProperty('--above-prompt', `calc(${target.clientHeight}px + var(--s2))`)
  })
  addEventListener('focusin', ({ target }) => {
    const place = (target as Element).closest('.prompt-place')
    if (place) heights.observe(place)
  })
}
