import { html as litHtml, render, type TemplateResult } from 'lit-html'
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

let root: { host: HTMLElement; view: () => unknown } | null = null
let waiting = false
const after: (() => void)[] = []

/** Names the view that `redraw` draws. */
export const setScreen = (host: HTMLElement, view: () => unknown) => {
  root = { host, view }
  redrawNow()
}

export const redrawNow = () => {
  waiting = false
  if (root) draw(root.host, root.view())
  for (const then of after.splice(0)) then()
}

/**
 * Draws the page again from state, once for all changes of this turn. A hidden page gets no frames, and is drawn by a
 * timer so that it is right when somebody looks.
 */
export const redraw = (then?: () => void) => {
  if (then) after.push(then)
  if (waiting) return
  waiting = true
  if (document.hidden) setTimeout(redrawNow, 30)
  else requestAnimationFrame(() => waiting && redrawNow())
}

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement

/**
 * Another language has templates of its own, and so every element of the page is made anew. What was typed, the focus
 * and the places scrolled to are carried over.
 */
const redrawInLanguage = () => {
  if (!root) return
  const { host } = root
  const fields = () => [...host.querySelectorAll<Field>('input:not([type=file]), textarea, select')]
  const typed = fields().map(field => ({ value: field.value, focused: field === document.activeElement }))
  const all = () => [...host.querySelectorAll('*')]
  const scrolled = all().map(element => element.scrollTop)
  redrawNow()
  const now = fields()
  if (now.length === typed.length) {
    now.forEach((field, at) => {
      if (field.value !== typed[at].value) field.value = typed[at].value
      if (typed[at].focused) field.focus()
    })
  }
  const elements = all()
  if (elements.length !== scrolled.length) return
  elements.forEach((element, at) => {
    if (scrolled[at]) element.scrollTop = scrolled[at]
  })
}

onLanguage(redrawInLanguage)
