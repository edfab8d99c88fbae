import './card.css'
import { BACKEND_URL } from '../account/settings'
import { copyResponse } from '../chat/actions'
import { icon } from '../kernel/icon'
import { t } from '../kernel/language'
import { html, nothing } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import type { ChatMessage } from '../threads/message'

/** The whole address of a message's picture: the service gives the part that is the same by whatever name it is reached. */
export const pictureAddress = ({ genImageUrl = '' }: ChatMessage) =>
  new URL(genImageUrl, BACKEND_URL || location.href).href

const isGone = ({ currentTarget }: Event) => (currentTarget as Element).closest('.chat-gen-img')!.classList.add('gone')

/** A picture, with room kept for it while it is made and while it loads. */
export const pictureCard = (message: ChatMessage) => {
  const { picture, genImageUrl } = message
  const shape = picture ? `--shape: ${picture.size.replace('*', ' / ')}` : nothing
  if (!genImageUrl) {
    return html`<section class="chat-gen-img" style=${shape}>
      <div class="chat-gen-place" role="status">${icon('image')}<span>Gerando imagem…</span></div>
    </section>`
  }
  return html`<section class="chat-gen-img" style=${shape}>
    <img src=${pictureAddress(message)} alt="Imagem gerada" @error=${isGone}>
    <div class="chat-gen-place lost">${icon('image-off')}<span>Esta imagem não pôde ser carregada.</span></div>
    <footer>${icon('info')}<span>Link válido por 24h — salve para guardar.</span></footer>
  </section>`
}

/** Puts the picture on the clipboard, which takes pictures as PNG only. */
export const copyPicture = async (message: ChatMessage) => {
  if (!message.genImageUrl) return copyResponse(message)
  const read = async () => {
    const picture = await createImageBitmap(await (await fetch(pictureAddress(message))).blob())
    const canvas = new OffscreenCanvas(picture.width, picture.height)
    canvas.getContext('2d')!.drawImage(picture, 0, 0)
    return canvas.convertToBlob()
  }
  try {
    await navigator.clipboard.write([new ClipboardItem({ 'image/png': read() })])
    coopToast(t('Imagem copiada!'))
  } catch {
    coopToast(t('Não foi possível copiar a imagem.'))
  }
}
