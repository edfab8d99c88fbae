import './toast.css'
import { announce } from './announce'
import { t } from './language'

let element: HTMLElement | null = null
let timer = 0

/** Called when the current toast goes away. */
let onGone: (() => void) | undefined

/** What the current toast is about: a thread, or undefined if it fits anywhere. */
let subject: unknown

const forgetLast = () => {
  onGone?.()
  onGone = undefined
  subject = undefined
}

export const hideToast = () => {
  clearTimeout(timer)
  forgetLast()
  if (!element) return
  element.classList.remove('show')
  // While it fades, the Tab key must skip its button.
  element.inert = true
  element.onclick = null
  // Hidden after fading: as long as it is open, the browser works out its anchored position with every key press.
  timer = window.setTimeout(() => element!.hidePopover(), 300)
}

/** Call it when a thread has been opened: hides a toast about another one, which would seem to be about this one. */
export const hideToastUnlessAbout = (opened: unknown) => {
  if (subject && subject !== opened) hideToast()
}

/** Opening a popover again puts it above everything opened before, dialogs included. */
const raise = (toast: HTMLElement) => {
  if (toast.matches(':popover-open')) toast.hidePopover()
  toast.showPopover()
}

/** When the Tab key was last pressed: the person may be on the way to the toast's button. */
let tabPressedAt = Number.NEGATIVE_INFINITY
const isInUse = (toast: HTMLElement) =>
  toast.matches(':hover, :focus-within') || performance.now() - tabPressedAt < 3000

/** Call it when something has opened over the page: brings a visible toast back to the top. */
export const raiseToast = () => {
  if (element?.matches('.show')) raise(element)
}

/**
 * Shows a toast, in the place of the last one. With an `action`, a click runs it and hides the toast, which also stays longer,
 * and as long as the pointer or the focus is on it. One that is `about` a thread goes away when another thread opens.
 */
export const coopToast = (text: string, action?: () => void, about?: unknown) => {
  if (!element) {
    element = document.createElement('div')
    element.id = 'coopToast'
    element.className = 'coop-toast'
    element.popover = 'manual'
    document.body.append(element)
    addEventListener('keydown', ({ key }) => {
      if (key === 'Tab') tabPressedAt = performance.now()
    })
  }
  const toast = element
  forgetLast()
  subject = about
  // A button, so that the keyboard reaches it.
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
  // Forces a layout in the hidden state, so that the transition starts from there.
  void toast.offsetWidth
  toast.classList.add('show')
  toast.inert = false
  const hideWhenUnused = () => {
    if (action && isInUse(toast)) timer = window.setTimeout(hideWhenUnused, 1000)
    else hideToast()
  }
  clearTimeout(timer)
  timer = window.setTimeout(hideWhenUnused, action ? 8000 : 3000)
}

/** Shows a toast about something done, and resolves to whether the person undoes it, which they can until the toast goes. */
export const offerUndo = (text: string) =>
  new Promise<boolean>(done => {
    coopToast(`${text} ${t('Toque aqui para desfazer.')}`, () => done(true))
    // A click hides the toast first, and then runs the action.
    onGone = () => queueMicrotask(() => done(false))
  })
