import './card.css'
import { keyed } from 'lit-html/directives/keyed.js'
import { edition } from '../account/settings'
import { copyResponse } from '../chat/actions'
import { icon, spinner } from '../kernel/icon'
import { t, translatedError } from '../kernel/language'
import { html, nothing, redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { coopToast } from '../kernel/toast'
import type { ChatMessage } from '../threads/message'
import type { Thread } from '../threads/thread'

/** Why no picture is made for a private thread. */
export const cloudOnlyText = () =>
  t('Imagens são feitas na nuvem, e esta thread é privada (Modo Cofre): só o texto vai para o seu servidor local.')

/** The full address of a message's picture. The message only has the path, since the service may have several host names. */
export const pictureAddress = ({ genImageUrl = '' }: ChatMessage) =>
  new URL(genImageUrl, edition.backend || location.href).href

/** Says that a picture couldn't be loaded, and tries again when the browser is back online. */
const showLoadFailure = ({ currentTarget }: Event) => {
  const picture = currentTarget as HTMLImageElement
  const { classList } = picture.closest('.chat-gen-img')!
  classList.add('gone')
  const fetchAgain = () => {
    classList.remove('gone')
    picture.setAttribute('src', picture.src)
  }
  addEventListener('online', fetchAgain, { once: true })
}

/** For pictures that were saved since the page was opened, the `storageId`s of their files, or 'now' while they are being saved. */
const saving = new Map<string, string>()
const keyOf = (thread: Thread, { genImageUrl }: ChatMessage) => `${thread.id} ${genImageUrl}`

/** Whether a picture is being saved, or is saved. Once its file is removed from the thread, it can be saved again. */
const savingStatus = (thread: Thread, message: ChatMessage) => {
  const file = saving.get(keyOf(thread, message))
  if (file === 'now') return 'now'
  return thread.attachments.some(({ storageId }) => storageId && storageId === file) && 'done'
}

const saveGenImageToThread = async (thread: Thread, message: ChatMessage) => {
  const key = keyOf(thread, message)
  // The button is only disabled from the next frame on.
  if (savingStatus(thread, message)) return
  const setStatus = (status?: string | null) => {
    if (status) saving.set(key, status)
    else saving.delete(key)
    redraw()
  }
  setStatus('now')
  try {
    const response = await fetch(pictureAddress(message)).catch(() => null)
    if (!response?.ok) throw translatedError('Não foi possível baixar a imagem (link pode ter expirado).')
    setStatus((await services.documents!.saveToFiles(thread, await response.blob()))?.storageId)
  } catch (error) {
    setStatus()
    coopToast(t('Erro ao salvar: ') + (error as Error).message)
  }
}

const saveButton = (thread: Thread, message: ChatMessage) => {
  if (!services.documents) return nothing
  const status = savingStatus(thread, message)
  return html`<button class="btn small" ?disabled=${!!status} @click=${() => saveGenImageToThread(thread, message)}>
    ${status === 'now' ? spinner() : icon(status ? 'check' : 'download')}
    ${status === 'now' ? t('Salvando...') : status ? t('Salvo nos arquivos') : t('Salvar nos arquivos')}
  </button>`
}

/** A generated picture. Its space is reserved while it is made and loaded. */
export const pictureCard = (message: ChatMessage, _at: number, thread: Thread) => {
  const { picture, genImageUrl } = message
  const shape = picture ? `--shape: ${picture.size.replace('*', ' / ')}` : nothing
  if (!genImageUrl) {
    return html`<section class="chat-gen-img" style=${shape}>
      <div class="minor chat-gen-place">${icon('image')}Gerando imagem…</div>
    </section>`
  }
  const card = html`<section class="chat-gen-img" style=${shape}>
    <img src=${pictureAddress(message)} alt="Imagem gerada" @error=${showLoadFailure}>
    <div class="minor chat-gen-place lost">${icon('image-off')}Esta imagem não pôde ser carregada.</div>
    <footer class="row minor">${saveButton(thread, message)}<p class="row">${icon('info')}Link válido por 24h — salve para guardar.</p></footer>
  </section>`
  // "Desfazer" may put another picture in the place of one that couldn't be loaded.
  return keyed(genImageUrl, card)
}

/** Copies the picture as PNG, the only format that the clipboard takes. */
export const copyPicture = async (message: ChatMessage) => {
  if (!message.genImageUrl) return copyResponse(message)
  const toPng = async () => {
    const picture = await createImageBitmap(await (await fetch(pictureAddress(message))).blob())
    const canvas = new OffscreenCanvas(picture.width, picture.height)
    canvas.getContext('2d')!.drawImage(picture, 0, 0)
    return canvas.convertToBlob()
  }
  try {
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': toPng() })])
    coopToast(t('Imagem copiada!'))
  } catch {
    coopToast(t('Não foi possível copiar a imagem.'))
  }
}
