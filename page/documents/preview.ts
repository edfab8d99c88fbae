import { keyed } from 'lit-html/directives/keyed.js'
import { previewFrame } from '../chat/preview'
import { type IconName, icon, spinner } from '../kernel/icon'
import { t } from '../kernel/language'
import { draw, html } from '../kernel/markup'
import { onThreadChange } from '../threads/open'
import { activeThread, isVault, type ThreadAttachment } from '../threads/thread'
import { isPicture } from './files'
import { showStored } from './sent-files'

/** How many characters of a text are shown. */
const SHOWN = 600

let element: HTMLElement | null = null

const note = (name: IconName, text: string, look = '') => html`<p class="row muted">${icon(name, look)}${text}</p>`

const inside = (file: ThreadAttachment) => {
  const { name, content, storageId, extracting, extractError, generated } = file
  if (isPicture(file) && storageId) {
    return html`<div>
      <img alt=${name} ${showStored(storageId)}>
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
  if (content) return html`<pre>${content.slice(0, SHOWN)}${content.length > SHOWN ? '…' : ''}</pre>`
  if (extracting) return note('loader-circle', t('extraindo conteúdo...'), 'ic-spin')
  return note('file', extractError ? t(extractError) : t('Sem prévia de texto disponível.'))
}

/** Shows a file's contents, to the left of its entry in the list. */
export const showPreview = (place: Element, file: ThreadAttachment) => {
  if (!element) {
    element = document.createElement('div')
    element.className = 'file-preview'
    // In the top layer, no panel cuts the preview off.
    element.popover = 'manual'
    document.body.append(element)
  }
  draw(element, keyed(file, html`<strong class="cut">${file.name}</strong>${inside(file)}`))
  element.showPopover()
  const scale = (place as HTMLElement).currentCSSZoom ?? 1
  const { left, top } = place.getBoundingClientRect()
  const lowest = innerHeight / scale - element.offsetHeight - 10
  element.style.left = `${Math.max(10, left / scale - 280)}px`
  element.style.top = `${Math.max(10, Math.min(top / scale - 10, lowest))}px`
}

export const hidePreview = () => element?.hidePopover()
// An entry that disappears under the pointer gets no `pointerleave` event.
onThreadChange(hidePreview)
