import './notice.css'
import { announce } from './announce'
import { t } from './language'

let element: HTMLElement | null = null
let timer = 0

/** Hears that the notice which stands there goes. */
let passes: (() => void) | undefined

/** What it is about, if that is one of the things that people open one after the other. */
let subject: unknown

const pass = () => {
  passes?.()
  passes = undefined
  subject = undefined
}

export const hideToast = () => {
  clearTimeout(timer)
  pass()
  if (!element) return
  element.classList.remove('show')
  // It fades, and its button is no stop of the Tab key any more.
  element.inert = true
  element.onclick = null
  // Once it has faded: for as long as it is there, each key has the browser look for its place again.
  timer = window.setTimeout(() => element!.hidePopover(), 300)
}

/** Takes away a notice about something else than what is open from now on: it would be read as being about that. */
export const leaveToast = (opened: unknown) => {
  if (subject && subject !== opened) hideToast()
}

/** A popover stands above what was opened before it, dialogs too. */
const raise = (toast: HTMLElement) => {
  if (toast.matches(':popover-open')) toast.hidePopover()
  toast.showPopover()
}

/** When somebody last went on with the Tab key: they may be on their way to the notice's button. */
let steppedAt = Number.NEGATIVE_INFINITY
const isReached = (toast: HTMLElement) => toast.matches(':hover, :focus-within') || performance.now() - steppedAt < 3000

/** Something was opened over the page: a notice that still shows stands above it. */
export const raiseToast = () => {
  if (element?.matches('.show')) raise(element)
}

/**
 * The one passing notice of the page: a new one replaces what stands there. With an action it stays longer, also while the
 * keyboard or the pointer is on it or on its way there, and a click on it hides it and carries the action out. One that is
 * `about` a thread stands over no other.
 */
export const coopToast = (text: string, action?: () => void, about?: unknown) => {
  if (!element) {
    element = document.createElement('div')
    element.id = 'coopToast'
    element.className = 'coop-toast'
    element.popover = 'manual'
    document.body.append(element)
    addEventListener('keydown', ({ key }) => {
      if (key === 'Tab') steppedAt = performance.now()
    })
  }
  const toast = element
  pass()
  subject = about
  // A button, for those who use the keyboard.
  const words = document.createElement(action ? 'button' : 'span')
  words.textContent = text
  toast.replaceChildren(words)
  toast.classList.toggle('acts', !!action)
  toast.onclick = action
    ? () => {
        hideToast()
        action()
      }
    : null
  announce(text)
  raise(toast)
  // Read once, so that the browser sees the hidden state and moves from it.
  void toast.offsetWidth
  toast.classList.add('show')
  toast.inert = false
  const end = () => {
    if (action && isReached(toast)) timer = window.setTimeout(end, 1000)
    else hideToast()
  }
  clearTimeout(timer)
  timer = window.setTimeout(end, action ? 8000 : 3000)
}

/** Says what was done, and answers whether the person takes it back: until the notice has gone, they may. */
export const isTakenBack = (text: string) =>
  new Promise<boolean>(done => {
    coopToast(`${text} ${t('Toque aqui para desfazer.')}`, () => done(true))
    // A click hides it first.
    passes = () => queueMicrotask(() => done(false))
  })
