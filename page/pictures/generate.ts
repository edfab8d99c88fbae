import { pause } from '../../common/pause'
import { makePicture, pictureStatus, type WantedPicture } from '../../common/pictures'
import { askCloud } from '../chat/client'
import type { ModelRequest } from '../chat/request'
import { failure } from '../kernel/language'

const POLL_EVERY = 5000
/** About two minutes. */
const MAX_POLLS = 24

/**
 * Has a model make a picture, and resolves to its address. If the API needs time, its task is stored in `wanted`, and `began` is
 * called: another call with the same `wanted` continues with that task.
 */
export const generateImage = async (
  wanted: WantedPicture,
  request: ModelRequest,
  { signal, began }: { signal: AbortSignal; began: () => void },
): Promise<string> => {
  if (!wanted.task) {
    const { prompt, size, provider, model } = wanted
    const made = await (await askCloud(makePicture, { prompt, size, provider, model }, request, signal)).json()
    if (made.imageUrl) return made.imageUrl
    if (!made.task_id) throw failure('Não foi possível iniciar a geração da imagem.')
    wanted.task = made
    began()
  }
  for (let asked = 0; asked < MAX_POLLS; asked++) {
    await pause(POLL_EVERY, signal)
    // A failed request doesn't affect the picture, so the next one asks again.
    const answer = await askCloud(pictureStatus, wanted.task!, request, signal).catch(() => null)
    signal.throwIfAborted()
    const { status, imageUrl } = (await answer?.json()) ?? {}
    if (status === 'SUCCEEDED' && imageUrl) return imageUrl
    if (status === 'FAILED') {
      delete wanted.task
      throw failure('A geração da imagem falhou. Tente outro prompt.')
    }
  }
  throw failure('A imagem está demorando mais que o esperado. Tente novamente em instantes.')
}
