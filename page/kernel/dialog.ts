import { newNotice } from '../../common/notice'
import './dialog.css'
import { keyed } from 'lit-html/directives/keyed.js'
import { ref } from 'lit-html/directives/ref.js'
import { noteFocus } from './focus'
import { iconButton, wordButton } from './icon'
import { t } from './language'
import { html, nothing, redraw, redrawNow } from './markup'
import { raiseToast } from './notice'
import { isTyping } from './typing'
import { formButtons } from './work'

/** A dialog box over the page. Its actions stand in its footer only. */
interface Dialog {
  /** Already translated; line breaks show. One that outlives a change of language is a getter. */
  title: string
  body?: () => unknown
  footer?: () => unknown
  /** Classes of the box: `wide`, or one of the feature's own. */
  look?: string
  /** Runs when the person leaves by the veil, the close button or Escape, and on `close`. */
  onClose?: () => void
}

const openings = newNotice()

/** Calls back whenever something opens over the screen: a dialog, or a drawer. */
export const onOverlay = openings.on

export const overlayOpens = openings.tell

const opened: (Dialog & { key: number; comeBack: () => void })[] = []
let last = 0
let pressed: EventTarget | null = null

/** Opens a dialog above the others and answers what closes it. Its parts are drawn again with the page. */
export const openDialog = (dialog: Dialog) => {
  const entry = Object.assign(dialog, { key: ++last, comeBack: noteFocus() })
  opened.push(entry)
  redrawNow()
  return () => close(entry)
}

const close = (entry: (typeof opened)[number]) => {
  const at = opened.indexOf(entry)
  if (at < 0) return
  opened.splice(at, 1)
  closeOverlay(`dialog-${entry.key}`)
  // It may have been made anew meanwhile.
  entry.comeBack()
  entry.onClose?.()
  redraw()
}

type Field = HTMLInputElement | HTMLTextAreaElement

/**
 * Whatever waits there to be saved as a text. One line alone, such as a name or a code, is soon typed again, and what isn't
 * made of words was pasted.
 */
const WRITING = 'form:has(textarea:not([spellcheck="false"])) :is(input, textarea):read-write'

/** A field has no other line breaks than these. */
const isChanged = ({ value, defaultValue }: Field) => value !== defaultValue.replace(/\r\n?/g, '\n')

const isWritten = (around: Element) => [...around.querySelectorAll<Field>(WRITING)].some(isChanged)

/** Whether what stands in these fields may go: of a text that was written there and not saved, the person says so first. */
export const mayGo = async (around: Element) =>
  !isWritten(around) || sure(t('Descartar o que você escreveu?'), t('Descartar'), true)

/** The person leaves by the veil, the close button or Escape, none of which says anything about what they wrote there. */
const leave = async (entry: (typeof opened)[number], event: Event) => {
  const dialog = (event.currentTarget as Element).closest('dialog')!
  const box = dialog.querySelector('.modal')!
  if (!opened.includes(entry)) return
  if (isWritten(box)) {
    // Of whoever insists on Escape, the browser asks nobody: it closes the dialog, and tells that next.
    if (event.type === 'cancel' && !event.cancelable) return
    event.preventDefault()
    if (!dialog.open) dialog.showModal()
  }
  if (await mayGo(box)) close(entry)
}

export const closeAllDialogs = () => {
  for (const entry of [...opened].reverse()) close(entry)
}

/** A dialog element opens once it stands in the page, which is right after it was drawn. */
const show = (element?: Element) => {
  const dialog = element as HTMLDialogElement | undefined
  queueMicrotask(() => {
    if (!dialog?.isConnected || dialog.open) return
    // What stands beside the dialogs came along into this one, and maybe somebody who writes there.
    const focused = document.activeElement as HTMLElement
    dialog.showModal()
    overlayOpens()
    raiseToast()
    if (dialog.contains(focused)) return focused.focus({ preventScroll: true })
    // Nobody answers a question that comes by itself with the rest of a word.
    if (isTyping()) return dialog.focus()
    const first = dialog.querySelector<HTMLInputElement>('[autofocus]')
    first?.focus()
    first?.select?.()
  })
}

interface Overlay {
  id: string
  label: string
  /** What explains it, by its id. */
  about?: string
  /** The person leaves by the veil or Escape. */
  leave: (event: Event) => unknown
  content: unknown
}

/**
 * Lies over the page, of which nothing else can be used meanwhile. Only a press and a release on the veil itself leave: text
 * selected past the edge of the box keeps it open, in either direction.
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
    const veil = event.currentTarget
    const released = document.elementFromPoint(event.clientX, event.clientY)
    if ([event.target, pressed, released].every(one => one === veil)) leave(event)
    pressed = null
  }}
>${content}</dialog>`

/** Closed before it goes, so that the focus returns to where it came from. */
export const closeOverlay = (id: string) => (document.getElementById(id) as HTMLDialogElement | null)?.close()

/** What is `beside` them stands in the last one, since a browser lets nothing else be used. */
export const dialogs = (beside: unknown) => [
  opened.length ? '' : beside,
  ...opened.map(entry =>
    keyed(
      entry.key,
      overlay({
        id: `dialog-${entry.key}`,
        label: entry.title,
        about: entry.look === 'says' && entry.body ? `says-${entry.key}` : undefined,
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

/** The first paragraph of a text is its title; the rest explains it, calmly. */
const said = (text: string): Pick<Dialog, 'title' | 'look' | 'body'> => {
  const [title, ...rest] = text.split('\n\n')
  return { title, look: 'says', body: rest.length ? () => html`<p class="muted">${rest.join('\n\n')}</p>` : undefined }
}

/**
 * Opens a dialog that asks for something, and waits for the answer: `answer` closes it. Null when the person leaves in any
 * other way, and for no answer.
 */
export const openQuestion = <Answer>(dialog: (answer: (given?: Answer) => void) => Dialog) =>
  new Promise<Answer | null>(done => {
    let given: Answer | null = null
    const answer = (one: Answer | null = null) => {
      given = one
      end()
    }
    const end = openDialog(Object.assign(dialog(answer), { onClose: () => done(given) }))
  })

/** Says something that must not be missed, and waits until it was read. */
export const tell = (text: string) =>
  openQuestion(read => ({
    ...said(text),
    footer: () => wordButton('OK', () => read(), 'go', '', { first: true }),
  }))

/** Asks before something is done. `yes` names what happens; leaving in any other way means no. `about` shows what it is done to. */
export const sure = async (text: string, yes = t('Continuar'), danger = false, about?: () => unknown) =>
  !!(await openQuestion<true>(answer => ({
    ...said(text),
    ...(about && { body: about, look: 'wide' }),
    footer: () => [
      wordButton(t('Cancelar'), () => answer(), '', '', { first: danger }),
      wordButton(yes, () => answer(true), danger ? 'danger' : 'go', '', { first: !danger }),
    ],
  })))

/** Asks for one line of text, and goes on asking while nothing stands there; null when the person leaves without an answer. */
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
    const id = `ask-${last + 1}`
    const { title, body: note } = said(label)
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
