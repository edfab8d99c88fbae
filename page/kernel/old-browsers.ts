/*
 * Short substitutes for what the oldest supported browsers (`target` in vite.config.ts) lack. Remove each once all of them have
 * the real thing. Those for styles are in old-browsers.css.
 */

// Safari.
self.requestIdleCallback ??= run =>
  window.setTimeout(() => {
    const end = performance.now() + 12
    run({ didTimeout: false, timeRemaining: () => Math.max(0, end - performance.now()) })
  }, 50)

// Safari: the PDF reader iterates over streams, in a worker.
ReadableStream.prototype[Symbol.asyncIterator] ??= async function* (
  this: ReadableStream,
): AsyncGenerator<unknown, undefined> {
  const reader = this.getReader()
  for (let piece = await reader.read(); !piece.done; piece = await reader.read()) yield piece.value
  return undefined
}

/** False in a worker. */
const hasPage = 'document' in globalThis

const words = hasPage ? document.createElement('p') : undefined
words?.setAttribute('contenteditable', 'plaintext-only')

/** The value of `contenteditable` for plain text. Firefox before 136 has only `true`, which also pastes formatting. */
export const EDITABLE = words?.contentEditable === 'plaintext-only' ? 'plaintext-only' : 'true'

const fitText = (field: HTMLElement) => {
  field.style.height = ''
  field.style.height = `${field.scrollHeight}px`
}
let sizes: ResizeObserver | undefined

/** Makes a field grow with its text where the browser lacks `field-sizing`, as Firefox and Safari of 2025 do. */
export const growWithText = (field?: Element) => {
  if (!(field instanceof HTMLElement) || CSS.supports('field-sizing', 'content')) return
  sizes ??= new ResizeObserver(entries =>
    requestAnimationFrame(() => {
      for (const { target } of entries) fitText(target as HTMLElement)
    }),
  )
  // A scroll bar would take room from the text.
  field.style.overflow = 'hidden'
  sizes.observe(field)
  field.oninput = () => fitText(field)
}

// Without anchor positioning, styles get the height of the prompt box from here, once it has the focus.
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
