import { html as litHtml, render, type TemplateResult } from 'lit-html'
import { keepingFocus } from './focus'
import { onLanguageChange, translationOf } from './language'
import { state } from './state'
import { mapTexts } from './template-texts'

export { nothing } from 'lit-html'
export type { TemplateResult }

let translated = new WeakMap<TemplateStringsArray, TemplateStringsArray>()
onLanguageChange(() => {
  translated = new WeakMap()
})

/**
 * A lit-html template whose fixed Portuguese texts are translated; all markup is written this way. Values are escaped but not
 * translated, since they may be people's own words: text that code composes goes through `t`.
 */
export const html = (strings: TemplateStringsArray, ...values: unknown[]): TemplateResult<1> => {
  if (state.i18nLang === 'pt') return litHtml(strings, ...values)
  let words = translated.get(strings)
  if (!words) {
    const texts = mapTexts(strings, translationOf)
    words = Object.assign(texts, { raw: texts }) as unknown as TemplateStringsArray
    translated.set(strings, words)
  }
  return litHtml(words, ...values)
}

/** Renders a view into an element. Drawing again changes only what differs, so text that is being typed survives. */
export const draw = (host: HTMLElement, view: unknown) => render(view, host)

/** A view as an HTML string, to be stored. */
export const markupOf = (view: unknown): string => {
  const host = document.createElement('div')
  draw(host, view)
  return host.innerHTML.replace(/<!--.*?-->/gs, '')
}

let root: { end: Comment; view: () => unknown } | null = null
let isRedrawPending = false
const after: (() => void)[] = []

/** Sets the view that `redraw` draws. */
export const setRootView = (view: () => unknown) => {
  // The message of public/early.js that the program is late.
  document.getElementById('late')?.remove()
  // Elements behind this comment node, such as a toast, aren't the view's: they survive when a change of language recreates it.
  root = { end: document.body.appendChild(new Comment()), view }
  redrawNow()
}

export const redrawNow = () => {
  isRedrawPending = false
  if (root) {
    const { end, view } = root
    keepingFocus(() => render(view(), document.body, { renderBefore: end }))
  }
  for (const then of after.splice(0)) then()
}

/**
 * Draws the page again from `state` in the next frame, once for all calls until then, and runs `then` after that. A hidden page
 * gets no frames: a timer keeps it up to date for when it shows again.
 */
export const redraw = (then?: () => void) => {
  if (then) after.push(then)
  if (isRedrawPending || !root) return
  isRedrawPending = true
  if (document.hidden) setTimeout(redrawNow, 30)
  else requestAnimationFrame(() => isRedrawPending && redrawNow())
}

/** Forms never navigate: their submit handlers do the work. */
globalThis.addEventListener?.('submit', event => event.preventDefault(), true)

/**
 * Applies pending changes before a key is handled, so that a letter reaches the field that the last key or click opened. Enter
 * doesn't wait for them: it must only press what the person could see.
 */
globalThis.addEventListener?.('keydown', ({ key }) => isRedrawPending && key !== 'Enter' && redrawNow(), true)

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement

/** Elements by names that they keep when recreated: their record's id, their attributes, and a number if some are equal. */
const elementsByName = <T extends Element>(elements: Iterable<T>) => {
  const times = new Map<string, number>()
  return new Map(
    [...elements].map(element => {
      const record = element.closest<HTMLElement>('[data-id]')?.dataset.id
      const name = [record, element.tagName, element.id, element.getAttribute('name'), element.className].join(' ')
      times.set(name, (times.get(name) ?? 0) + 1)
      return [`${name} ${times.get(name)}`, element]
    }),
  )
}

/**
 * Each language has its own templates, so a change of language recreates every element. This carries over what was typed, the
 * focus and the scroll positions.
 */
const redrawInLanguage = () => {
  if (!root) return
  const fields = () => elementsByName(document.body.querySelectorAll<Field>('input:not([type=file]), textarea, select'))
  const typed = [...fields()].map(([name, { value }]) => ({ name, value }))
  const focused = [...fields()].find(([, field]) => field === document.activeElement)?.[0]
  const scrolled = [...elementsByName(document.body.querySelectorAll('*'))].flatMap(([name, { scrollTop }]) =>
    scrollTop ? [{ name, scrollTop }] : [],
  )
  redrawNow()
  const newFields = fields()
  for (const { name, value } of typed) {
    const field = newFields.get(name)
    // The values of a select's options may be translated texts: setting an unknown one would leave nothing chosen.
    const acceptsValue =
      !(field instanceof HTMLSelectElement) || [...field.options].some(option => option.value === value)
    if (field && acceptsValue && field.value !== value) field.value = value
  }
  if (focused) newFields.get(focused)?.focus()
  const elements = scrolled.length ? elementsByName(document.body.querySelectorAll('*')) : null
  for (const { name, scrollTop } of scrolled) {
    const element = elements!.get(name)
    if (element) element.scrollTop = scrollTop
  }
}

onLanguageChange(redrawInLanguage)
