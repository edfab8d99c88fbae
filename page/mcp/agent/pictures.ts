import type { Picture } from '../../../common/mcp/result'
import { showStoredPicture } from '../../documents/sent-files'
import { NO_SPACE, storeBytes } from '../../documents/store'
import { openDialog } from '../../kernel/dialog'
import { fileStorage } from '../../kernel/files'
import { wordButton } from '../../kernel/icon'
import { t } from '../../kernel/language'
import { html } from '../../kernel/markup'
import { services } from '../../kernel/services'
import { coopToast } from '../../kernel/toast'
import { activeThread } from '../../threads/thread'

/** The most pictures of one result that are stored. */
const MAX_PICTURES = 8

const bytesOf = ({ type, data }: Picture) => {
  try {
    return new Blob([Uint8Array.from(atob(data), sign => sign.charCodeAt(0))], { type })
  } catch {
    return null
  }
}

/** Stores on this device the pictures that a tool made, and resolves to their keys. */
export const storePictures = async (pictures: Picture[]): Promise<string[]> => {
  const bytes = pictures.slice(0, MAX_PICTURES).flatMap(picture => bytesOf(picture) ?? [])
  const keys = await Promise.all(bytes.map((blob, at) => storeBytes(blob, 'mcp', String(at))))
  if (keys.includes(null)) coopToast(t(NO_SPACE))
  return keys.filter(key => key !== null)
}

/** Shows a picture as large as the window allows. */
const open = (key: string) =>
  openDialog({
    title: t('Imagem do resultado'),
    look: 'mcp-picture',
    body: () => html`<img alt="imagem do resultado" ${showStoredPicture(key)}>`,
  })

const save = async (key: string) => {
  const thread = activeThread()
  const bytes = await fileStorage.getFile(key)
  if (thread && bytes) await services.documents!.saveToFiles(thread, bytes)
}

/** A picture that a tool made, with a button that saves it to the thread's files. */
export const storedPictureView = (key: string) => html`<figure class="mcp-made">
  <button title="Abrir imagem" @click=${() => open(key)}><img alt="imagem do resultado" ${showStoredPicture(key)}></button>
  ${wordButton(t('Salvar nos arquivos'), () => save(key), 'small', 'download')}
  <figcaption class="faint">Esta imagem está só no aparelho em que foi feita.</figcaption>
</figure>`
