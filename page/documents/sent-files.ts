import { ref } from 'lit-html/directives/ref.js'
import { fileStorage } from '../kernel/files'
import { t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import type { AttachedFile, ChatMessage } from '../threads/message'
import { fileTile } from './prompt-files'

const shown = new WeakMap<Element, string>()

/**
 * Shows a picture from this device's file store. If its bytes are missing here, the element around it gets the class `gone`,
 * whose styles show something else in its place.
 */
export const showStoredPicture = (key: string) =>
  ref(element => {
    if (!element || shown.get(element) === key) return
    shown.set(element, key)
    const picture = element as HTMLImageElement
    const showMissing = () => picture.parentElement?.classList.add('gone')
    fileStorage.getFile(key).then(bytes => {
      if (!bytes) return showMissing()
      picture.src = URL.createObjectURL(bytes)
      picture.onload = () => URL.revokeObjectURL(picture.src)
      picture.onerror = showMissing
    }, showMissing)
  })

const card = (file: AttachedFile) => {
  const { name, type, storageId, partly } = file
  const label = html`<span class="grow">
    <span class="cut" title=${name}>${name}</span>
    <small>${t(type)}${partly ? ` · ${t('memorizado parcialmente')}` : ''}</small>
  </span>`
  return storageId
    ? html`<div class="row sent-file picture">
        <img alt=${name} ${showStoredPicture(storageId)}>${fileTile({ name })}${label}
      </div>`
    : html`<div class="row sent-file">${fileTile({ name })}${label}</div>`
}

/** A prompt with its files. Pictures have a row of their own, since they are taller. */
export const sentFiles = ({ attachedFiles = [], content }: ChatMessage) => {
  const pictures = attachedFiles.filter(file => file.storageId)
  const others = attachedFiles.filter(file => !file.storageId)
  const row = (files: AttachedFile[]) =>
    files.length ? html`<div class="sent-files">${files.map(card)}</div>` : nothing
  return html`${row(pictures)}${row(others)}${content ? html`<div>${content}</div>` : nothing}`
}
