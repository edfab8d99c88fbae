import { keyed } from 'lit-html/directives/keyed.js'
import { previewFrame } from '../chat/preview'
import { type IconName, icon, spinner } from '../kernel/icon'
import { t } from '../kernel/language'
import { draw, html } from '../kernel/markup'
import { onActiveThreadChange } from '../threads/open'
import { activeThread, isVault, type ThreadAttachment } from '../threads/thread'
import { isPicture } from './files'
import { showStoredPicture } from './sent-files'

/** How many characters of a text are shown. */
const MAX_SHOWN_CHARS = 600

let element: HTMLElement | null = null

const note = (name: IconName, text: string, look = '') => html`<p class="row muted">${icon(name, look)}${text}</p>`

const previewContent = (file: ThreadAttachment) => {
  const { name, content, storageId, extracting, extractError, generated } = file
  if (isPicture(file) && storageId) {
    return html`<div>
      <img alt=${name} ${showStoredPicture(storageId)}>
      <p class="row muted loading">${spinner()}${t('carregando prévia...')}</p>
      ${note('image', t('Imagem não disponível para prévia.'))}
    </div>`
  }
  // A file that was saved from a preview is an HTML page or an SVG, and is shown as such.
  if (generated && content) {
    const isPrivate = isVault(activeThread())
    // The pointer may only be passing by, so the page can't open dialogs or links.
    return previewFrame(content, isPrivate, !isPrivate, '')
  }
  if (content)
    return html`<pre>${content.slice(0, MAX_SHOWN_CHARS)}${content.length > MAX_SHOWN_CHARS ? '…' : ''}</pre>`
  if (extracting) return note('loader-circle', t('extraindo conteúdo...'), 'ic-spin')
  return note('file', extractError ? t(extractError) : t('Sem prévia de texto disponível.'))
}

/** Shows a file's contents, to the left of its entry in the list. */
export const showPreview = (entry: Element, file: ThreadAttachment) => {
  if (!element) {
    element = document.createElement('div')
    element.className = 'file-preview'
    // In the top layer, no panel cuts the preview off.
    element.popover = 'manual'
    document.body.append(element)
  }
  draw(element, keyed(file, html`<strong class="cut">${file.name}</strong>${previewContent(file)}`))
  element.showPopover()
  const scale = (entry as HTMLElement).currentCSSZoom ?? 1
  const { left, top } = entry.getBoundingClientRect()
  const lowest = innerHeight / scale - element.offsetHeight - 10
  element.style.left = `${Math.max(10, left / scale - 280)}px`
  element.style.top = `${Math.max(10, Math.min(top / scale - 10, lowest))}px`
}

export const hidePreview = () => element?.hidePopover()
// An entry that disappears under the pointer gets no `pointerleave` event.
onActiveThreadChange(hidePreview)
