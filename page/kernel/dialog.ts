import { newEvent } from '../../common/event'
import './dialog.css'
import { keyed } from 'lit-html/directives/keyed.js'
import { ref } from 'lit-html/directives/ref.js'
import { rememberFocus } from './focus'
import { iconButton, wordButton } from './icon'
import { t } from './language'
import { html, nothing, redraw, redrawNow } from './markup'
import { raiseToast } from './toast'
import { isTyping } from './typing'
import { formButtons } from './work'

/** A dialog over the page. The buttons for what it does belong in `footer`. */
interface Dialog {
  /** Already translated; line breaks show. A getter, if the dialog may stay open during a change of language. */
  title: string
  body?: () => unknown
  footer?: () => unknown
  /** Set for questions whose body says what an answer does: screen readers then read it before the focused button. */
  isReadOut?: boolean
  /** Classes of the box: `wide`, or one of the feature's own. */
  look?: string
  /** Runs whenever the dialog has closed, by code or by the person. */
  onClose?: () => void
}

const openings = newEvent()

/** Adds a listener for whenever a dialog or a drawer opens over the screen. */
export const onOverlayOpen = openings.on

export const emitOverlayOpen = openings.tell

const opened: (Dialog & { key: number; restoreFocus: () => void })[] = []
let lastKey = 0
let pressed: EventTarget | null = null

/** Opens a dialog above the others, and returns a function that closes it. Its parts are redrawn with the page. */
export const openDialog = (dialog: Dialog) => {
  const entry = Object.assign(dialog, { key: ++lastKey, restoreFocus: rememberFocus() })
  opened.push(entry)
  redrawNow()
  return () => close(entry)
}

const close = (entry: (typeof opened)[number]) => {
  const at = opened.indexOf(entry)
  if (at < 0) return
  opened.splice(at, 1)
  closeOverlay(`dialog-${entry.key}`)
  // The browser returns the focus to the element that had it, but a redraw may have replaced that one.
  entry.restoreFocus()
  entry.onClose?.()
  redraw()
}

type Field = HTMLInputElement | HTMLTextAreaElement

/**
 * The fields of forms with a text area, where closing would lose somebody's writing. A single line, such as a name or a code, is
 * soon typed again, and text areas without spell check are for pasted data.
 */
const LONG_TEXT_FIELDS = 'form:has(textarea:not([spellcheck="false"])) :is(input, textarea):read-write'

/** `value` always has \n as line breaks, while `defaultValue` keeps those of the original text. */
const isChanged = ({ value, defaultValue }: Field) => value !== defaultValue.replace(/\r\n?/g, '\n')

const hasUnsavedText = (container: Element) => [...container.querySelectorAll<Field>(LONG_TEXT_FIELDS)].some(isChanged)

/** Whether the forms in an element may be closed: if they hold unsaved text, asks the person. */
export const mayDiscard = async (container: Element) =>
  !hasUnsavedText(container) || askConfirmation(t('Descartar o que você escreveu?'), t('Descartar'), true)

/** Handles the backdrop, the close button and Escape. None of them means that unsaved text may go, so the person is asked. */
const leave = async (entry: (typeof opened)[number], event: Event) => {
  const dialog = (event.currentTarget as Element).closest('dialog')!
  const box = dialog.querySelector('.modal')!
  if (!opened.includes(entry)) return
  if (hasUnsavedText(box)) {
    // A second Escape can't be prevented: the browser closes the dialog, and a close event follows.
    if (event.type === 'cancel' && !event.cancelable) return
    event.preventDefault()
    if (!dialog.open) dialog.showModal()
  }
  if (await mayDiscard(box)) close(entry)
}

export const closeAllDialogs = () => {
  for (const entry of [...opened].reverse()) close(entry)
}

/** Opens a dialog element as soon as it is in the document, which is right after the current drawing. */
const show = (element?: Element) => {
  const dialog = element as HTMLDialogElement | undefined
  queueMicrotask(() => {
    if (!dialog?.isConnected || dialog.open) return
    // The pieces of `frame.beside` move into the newest dialog, perhaps with a field in which somebody is typing.
    const focused = document.activeElement as HTMLElement
    dialog.showModal()
    emitOverlayOpen()
    raiseToast()
    if (dialog.contains(focused)) return focused.focus({ preventScroll: true })
    // While somebody is typing elsewhere, the next key would press a focused button. The dialog itself is safe.
    if (isTyping()) return dialog.focus()
    const first = dialog.querySelector<HTMLInputElement>('[autofocus]')
    first?.focus()
    first?.select?.()
  })
}

interface Overlay {
  id: string
  label: string
  /** The id of the element that describes the dialog to screen readers. */
  about?: string
  /** Runs on a click on the backdrop, on Escape, and again once the dialog element has closed, whoever closed it. */
  leave: (event: Event) => unknown
  content: unknown
}

/**
 * A modal dialog element. A click on the backdrop leaves it only if the pointer went down and up there: selecting text past the
 * edge of the box, in either direction, doesn't.
 */
export const overlay = ({ id, label, about, leave, content }: Overlay) => html`<dialog
  class="modal-overlay active"
  id=${id}
  tabindex="-1"
  aria-label=${label}
  aria-describedby=${about ?? nothing}
  ${ref(show)}
  @cancel=${(event: Event) => event.target === event.currentTarget && leave(event)}
  @close=${leave}
  @pointerdown=${(event: Event) => {
    pressed = event.target
  }}
  @click=${(event: MouseEvent) => {
    const backdrop = event.currentTarget
    const released = document.elementFromPoint(event.clientX, event.clientY)
    if ([event.target, pressed, released].every(one => one === backdrop)) leave(event)
    pressed = null
  }}
>${content}</dialog>`

/** Call it before the overlay disappears from the page: closing returns the focus to where it was. */
export const closeOverlay = (id: string) => (document.getElementById(id) as HTMLDialogElement | null)?.close()

/** Draws all open dialogs. `beside` goes into the topmost one, since everything outside of it is inert. */
export const dialogs = (beside: unknown) => [
  opened.length ? '' : beside,
  ...opened.map(entry =>
    keyed(
      entry.key,
      overlay({
        id: `dialog-${entry.key}`,
        label: entry.title,
        about: entry.isReadOut && entry.body ? `says-${entry.key}` : undefined,
        leave: event => leave(entry, event),
        content: html`<div class="modal ${entry.look ?? ''}">
            <header>
              <h2>${entry.title}</h2>
              ${iconButton('x', t('Fechar'), event => leave(entry, event), { look: 'modal-x' })}
            </header>
            ${entry.body ? html`<div class="modal-body" id="says-${entry.key}">${entry.body()}</div>` : ''}
            ${entry.footer ? html`<footer class="modal-buttons">${entry.footer()}</footer>` : ''}
          </div>
          ${entry === opened.at(-1) ? beside : ''}`,
      }),
    ),
  ),
]

/** Makes a dialog of a text: the first paragraph is the title, the rest explains it. */
const textDialog = (text: string): Pick<Dialog, 'title' | 'look' | 'isReadOut' | 'body'> => {
  const [title, ...rest] = text.split('\n\n')
  const body = rest.length ? () => html`<p class="muted">${rest.join('\n\n')}</p>` : undefined
  return { title, look: 'says', isReadOut: true, body }
}

/** Opens a dialog that asks for something. Resolves to what the dialog passes to `answer`, which closes it, or else to null. */
export const openQuestion = <Answer>(dialog: (answer: (result?: Answer) => void) => Dialog) =>
  new Promise<Answer | null>(done => {
    let result: Answer | null = null
    const answer = (value: Answer | null = null) => {
      result = value
      closeDialog()
    }
    const closeDialog = openDialog(Object.assign(dialog(answer), { onClose: () => done(result) }))
  })

/** Shows a message in a dialog, and resolves once the person has closed it. */
export const showAlert = (text: string) =>
  openQuestion(dismiss => ({
    ...textDialog(text),
    footer: () => wordButton('OK', () => dismiss(), 'go', '', { autofocus: true }),
  }))

/**
 * Asks for a confirmation. `yes` is its button's text; leaving in any other way means no. `about` draws what is affected, and
 * replaces all of `text` but the title.
 */
export const askConfirmation = async (text: string, yes = t('Continuar'), danger = false, about?: () => unknown) =>
  !!(await openQuestion<true>(answer => ({
    ...textDialog(text),
    ...(about && { body: about, look: 'wide', isReadOut: false }),
    footer: () => [
      wordButton(t('Cancelar'), () => answer(), '', '', { autofocus: danger }),
      wordButton(yes, () => answer(true), danger ? 'danger' : 'go', '', { autofocus: !danger }),
    ],
  })))

/** Asks for one line of text, which can't be blank. Resolves to null if the person leaves without an answer. */
export const vxPrompt = (label: string, value = '') =>
  openQuestion<string>(answer => {
    let isMissing = false
    const save = (event: Event) => {
      const field = (event.currentTarget as HTMLFormElement).querySelector('input')!
      if (field.value.trim()) return answer(field.value)
      isMissing = true
      field.focus()
      redraw()
    }
    const id = `ask-${lastKey + 1}`
    const { title, body: note } = textDialog(label)
    return {
      title,
      look: 'asks',
      body: () => html`${note?.()}
        <form id=${id} @submit=${save}>
          <input class="field" autofocus autocomplete="off" aria-label=${title} .defaultValue=${value} />
          ${isMissing ? html`<p class="says-bad" role="alert">Preencha este campo.</p>` : ''}
        </form>`,
      footer: () => formButtons(answer, id),
    }
  })
