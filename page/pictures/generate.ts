import { delay } from '../../common/delay'
import { makePicture, type PictureRequest, pictureStatus } from '../../common/pictures'
import { askCloud } from '../chat/client'
import type { RequestError } from '../chat/errors'
import type { ModelRequest } from '../chat/request'
import { errorInRecord } from '../chat/stream'
import { translatedError } from '../kernel/language'

/** Milliseconds from one question about a picture to the next, unless the service holds its answer back for longer. */
const POLL_EVERY_MS = 5000
/** At least two minutes. */
const MAX_POLLS = 24

/**
 * Has a model make a picture, and resolves to its address. If the API needs time, its task is stored in `picture`, and `began` is
 * called: another call with the same `picture` continues with that task.
 */
export const generateImage = async (
  picture: PictureRequest,
  request: ModelRequest,
  options: { signal: AbortSignal; began: () => void },
): Promise<string> => {
  const { signal, began } = options
  const isContinued = !!picture.task
  if (!picture.task) {
    const { prompt, size, provider, model } = picture
    const made = await (await askCloud(makePicture, { prompt, size, provider, model }, request, signal)).json()
    if (made.imageUrl) return made.imageUrl
    if (!made.task_id) throw translatedError('Não foi possível iniciar a geração da imagem.')
    picture.task = made
    began()
  }
  let refusals = 0
  let nextAt = 0
  for (let polls = 0; polls < MAX_POLLS; polls++) {
    await delay(nextAt - performance.now(), signal)
    nextAt = performance.now() + POLL_EVERY_MS
    // A failed request doesn't affect the picture, so the next one asks again.
    const response = await askCloud(pictureStatus, picture.task!, request, signal).catch(({ status }: RequestError) => {
      if (status) refusals++
      return null
    })
    signal.throwIfAborted()
    const { status, imageUrl, refused } = (await response?.json()) ?? {}
    if (status === 'SUCCEEDED' && imageUrl) return imageUrl
    if (status === 'FAILED') {
      delete picture.task
      // After a day, APIs no longer know a task.
      if (isContinued) return generateImage(picture, request, options)
      if (refused) throw errorInRecord(refused)
      throw translatedError('A geração da imagem falhou. Tente outro prompt.')
    }
  }
  // The API's address or key may have changed. The next try begins anew, instead of asking in vain again.
  if (refusals === MAX_POLLS) delete picture.task
  throw translatedError('A imagem está demorando mais que o esperado. Tente novamente em instantes.')
}
