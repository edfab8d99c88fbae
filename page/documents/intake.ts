import './drop.css'
import { promptField } from '../chat/prompt'
import { focusUnlessTyping } from '../kernel/focus'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html } from '../kernel/markup'
import { state } from '../kernel/state'
import { beginOpenChat } from '../threads/open'
import { activeThread, twoDigits } from '../threads/thread'
import { addFiles } from './adding'
import { chooseAction, chooseThread } from './choices'
import { stage } from './staged'

/** Adds files to the open thread and to its next prompt. Without an open thread, begins one. */
export const receberArquivosNaBarra = (files: File[]) => {
  if (!files.length) return
  const thread = activeThread() ?? beginOpenChat('files')
  stage(thread, addFiles(thread, files))
  focusUnlessTyping(promptField())
}

/** Lets the person choose files of these types from their device. Resolves to an empty list if they cancel. */
export const chooseFiles = (several = true, types = '') =>
  new Promise<File[]>(done => {
    const input = document.createElement('input')
    input.type = 'file'
    input.multiple = several
    input.accept = types
    input.hidden = true
    input.onchange = input.oncancel = () => {
      input.remove()
      done([...(input.files ?? [])])
    }
    // While the dialog is open, WebKit drops a field that isn't in the page, along with the chosen files.
    document.body.append(input)
    input.click()
  })

type Take = (files: File[]) => unknown

/** A button that opens the file dialog, and on which files can be dropped. */
export const dropZone = (
  label: string,
  take: Take,
  { hint = t('Ou selecione arquivos'), types = '', look = '' } = {},
) => html`<button
  class="drop ${look}"
  type="button"
  .take=${take}
  @click=${async () => take(await chooseFiles(true, types))}
>${icon('upload')}<strong>${label}</strong>${hint}</button>`

/** Names a picture from the clipboard after the time, since all of them have the same name. */
export const nomearArquivoColado = (file: File, date = new Date()) => {
  if (file.name && file.name !== 'image.png' && file.name !== 'blob') return file
  const type = file.type || 'image/png'
  const day = `${date.getFullYear()}${twoDigits(date.getMonth() + 1)}${twoDigits(date.getDate())}`
  const time = `${twoDigits(date.getHours())}${twoDigits(date.getMinutes())}${twoDigits(date.getSeconds())}`
  return new File([file], `colado-${day}-${time}.${type.split('/')[1]?.split('+')[0] || 'png'}`, { type })
}

/** Whether pasted data is a text. Spreadsheet cells bring a picture of themselves, and copied files their names as a text. */
const isText = (text: string, files: File[]) =>
  text
    .trim()
    .split(/[\r\n]+/)
    .some(line => line && !files.some(({ name }) => line.endsWith(name)))

addEventListener('paste', event => {
  if (event.target !== promptField() || !event.clipboardData) return
  const files = [...event.clipboardData.files]
  if (!files.length || isText(event.clipboardData.getData('text/plain'), files)) return
  event.preventDefault()
  receberArquivosNaBarra(files.map(file => nomearArquivoColado(file)))
})

interface DropTarget {
  /** The element that is highlighted while files are dragged over it. */
  element: Element | null
  take: Take
}

/** Where files go that are dropped on an element. While a dialog is open, only its own drop zones take them. */
const dropTargetAt = (at: Element): DropTarget | null => {
  if (document.querySelector('dialog[open], .app[inert]')) {
    const element = at.closest<Element & { take: Take }>('.drop')
    return element && { element, take: element.take }
  }
  const inChat = state.view === 'chat'
  const panel = at.closest('.right')
  if (panel && inChat) return { element: panel.querySelector('.drop'), take: chooseAction }
  const prompt = (inChat ? document : panel)?.querySelector('.prompt')
  return prompt ? { element: prompt, take: receberArquivosNaBarra } : { element: null, take: chooseThread }
}

let marked: Element | null = null
const mark = (element: Element | null = null) => {
  if (element === marked) return
  marked?.classList.remove('dragover')
  marked = element
  marked?.classList.add('dragover')
}

const hasFiles = ({ dataTransfer }: DragEvent) => !!dataTransfer?.types.includes('Files')

// Without this, the browser would leave the page and open a dropped file.
addEventListener('dragover', event => {
  if (!hasFiles(event) || event.defaultPrevented) return
  event.preventDefault()
  const place = dropTargetAt(event.target as Element)
  mark(place?.element)
  event.dataTransfer!.dropEffect = place ? 'copy' : 'none'
})
addEventListener('dragleave', event => !event.relatedTarget && mark())
addEventListener('drop', event => {
  if (!hasFiles(event) || event.defaultPrevented) return
  event.preventDefault()
  mark()
  dropTargetAt(event.target as Element)?.take([...event.dataTransfer!.files])
})
