import { delay } from '../../common/delay'
import { makePicture, type PictureRequest, pictureStatus } from '../../common/pictures'
import { askCloud } from '../chat/client'
import type { ModelRequest } from '../chat/request'
import { translatedError } from '../kernel/language'

const POLL_EVERY_MS = 5000
/** About two minutes. */
const MAX_POLLS = 24

/**
 * Has a model make a picture, and resolves to its address. If the API needs time, its task is stored in `picture`, and `began` is
 * called: another call with the same `picture` continues with that task.
 */
export const generateImage = async (
  picture: PictureRequest,
  request: ModelRequest,
  { signal, began }: { signal: AbortSignal; began: () => void },
): Promise<string> => {
  if (!picture.task) {
    const { prompt, size, provider, model } = picture
    const made = await (await askCloud(makePicture, { prompt, size, provider, model }, request, signal)).json()
    if (made.imageUrl) return made.imageUrl
    if (!made.task_id) throw translatedError('Não foi possível iniciar a geração da imagem.')
    picture.task = made
    began()
  }
  for (let polls = 0; polls < MAX_POLLS; polls++) {
    await delay(POLL_EVERY_MS, signal)
    // A failed request doesn't affect the picture, so the next one asks again.
    const response = await askCloud(pictureStatus, picture.task!, request, signal).catch(() => null)
    signal.throwIfAborted()
    const { status, imageUrl } = (await response?.json()) ?? {}
    if (status === 'SUCCEEDED' && imageUrl) return imageUrl
    if (status === 'FAILED') {
      delete picture.task
      throw translatedError('A geração da imagem falhou. Tente outro prompt.')
    }
  }
  throw translatedError('A imagem está demorando mais que o esperado. Tente novamente em instantes.')
}
