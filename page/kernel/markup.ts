import { html as litHtml, render, type TemplateResult } from 'lit-html'
import { keepingFocus } from './focus'
import { onLanguage, wordFor } from './language'
import { state } from './state'
import { mapTexts } from './texts'

export { nothing } from 'lit-html'
export type { TemplateResult }

let translated = new WeakMap<TemplateStringsArray, TemplateStringsArray>()
onLanguage(() => {
  translated = new WeakMap()
})

/**
 * The one way to write markup: a lit-html template whose fixed Portuguese words come out in the person's language.
 * Values are escaped by the template and never translated, since they are people's own words; text that code composes
 * goes through `t`.
 */
export const html = (strings: TemplateStringsArray, ...values: unknown[]): TemplateResult<1> => {
  if (state.i18nLang === 'pt') return litHtml(strings, ...values)
  let words = translated.get(strings)
  if (!words) {
    const texts = mapTexts(strings, wordFor)
    words = Object.assign(texts, { raw: texts }) as unknown as TemplateStringsArray
    translated.set(strings, words)
  }
  return litHtml(words, ...values)
}

/** Puts a view into a place of the page. Drawing again touches only what differs, so what is being typed survives. */
export const draw = (host: HTMLElement, view: unknown) => render(view, host)

/** A view as markup, for records that outlive the page. */
export const markupOf = (view: unknown): string => {
  const host = document.createElement('div')
  draw(host, view)
  return host.innerHTML.replace(/<!--.*?-->/gs, '')
}

let root: { end: Comment; view: () => unknown } | null = null
let waiting = false
const after: (() => void)[] = []

/** Names the view that `redraw` draws. */
export const setScreen = (view: () => unknown) => {
  // What stands behind its end isn't the view's: a notice outlasts a change of language, which makes the page anew.
  root = { end: document.body.appendChild(new Comment()), view }
  redrawNow()
}

export const redrawNow = () => {
  waiting = false
  if (root) {
    const { end, view } = root
    keepingFocus(() => render(view(), document.body, { renderBefore: end }))
  }
  for (const then of after.splice(0)) then()
}

/**
 * Draws the page again from state, once for all changes of this turn. A hidden page gets no frames, and is drawn by a
 * timer so that it is right when somebody looks.
 */
export const redraw = (then?: () => void) => {
  if (then) after.push(then)
  if (waiting || !root) return
  waiting = true
  if (document.hidden) setTimeout(redrawNow, 30)
  else requestAnimationFrame(() => waiting && redrawNow())
}

/** No form leaves the page: what becomes of it is its handler's. */
globalThis.addEventListener?.('submit', event => event.preventDefault(), true)

/**
 * A letter meets the page that the key or click before it led to, however late that frame comes: the field that opened, or the
 * one that was just sent. Enter presses only what was there to be seen.
 */
globalThis.addEventListener?.('keydown', ({ key }) => waiting && key !== 'Enter' && redrawNow(), true)

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement

/** Elements under names that they keep when they are made anew, within the record that they show. */
const named = <T extends Element>(elements: Iterable<T>) => {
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
 * Another language has templates of its own, and so every element of the page is made anew. What was typed, the focus
 * and the places scrolled to are carried over.
 */
const redrawInLanguage = () => {
  if (!root) return
  const fields = () => named(document.body.querySelectorAll<Field>('input:not([type=file]), textarea, select'))
  const typed = [...fields()].map(([name, { value }]) => ({ name, value }))
  const focused = [...fields()].find(([, field]) => field === document.activeElement)?.[0]
  const scrolled = [...named(document.body.querySelectorAll('*'))].flatMap(([name, { scrollTop }]) =>
    scrollTop ? [{ name, scrollTop }] : [],
  )
  redrawNow()
  const now = fields()
  for (const { name, value } of typed) {
    const field = now.get(name)
    // What a list offers may have another name in this language: it would end with nothing chosen.
    const offers = !(field instanceof HTMLSelectElement) || [...field.options].some(option => option.value === value)
    if (field && offers && field.value !== value) field.value = value
  }
  if (focused) now.get(focused)?.focus()
  const all = scrolled.length ? named(document.body.querySelectorAll('*')) : null
  for (const { name, scrollTop } of scrolled) {
    const element = all!.get(name)
    if (element) element.scrollTop = scrollTop
  }
}

onLanguage(redrawInLanguage)
