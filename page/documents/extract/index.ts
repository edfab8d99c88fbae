import { untilAborted } from '../../../common/delay'
import { getFileCategory } from '../../../common/extract/category'
import { type DocumentText, REASONS } from '../../../common/extract/document'
import { i18nLocale } from '../../kernel/language'
import type { FromWorker, ToWorker } from './worker'

export { FILE_TYPE_META, type FileCategory, getFileCategory } from '../../../common/extract/category'
export type { DocumentText } from '../../../common/extract/document'

export const MAX_BYTES = 100 * 1024 * 1024

/** How long a worker may make no progress, in ms. */
const MAX_SILENCE_MS = 60_000

interface FileText extends DocumentText {
  /** The length of the whole text. */
  length: number
}

/** Whether the browser can show a picture, and so convert it for models. */
const canShow = async (file: File) => {
  const picture = new Image()
  picture.src = URL.createObjectURL(file)
  const isShown = await new Promise<boolean>(done => {
    picture.onload = () => done(true)
    picture.onerror = () => done(false)
  })
  URL.revokeObjectURL(picture.src)
  return isShown
}

interface Options {
  /** The maximum number of characters. A longer text ends by saying how much is missing. */
  most?: number
  onProgress?: (done: number) => void
  signal?: AbortSignal
}

/** How long an idle worker is kept, in ms: starting one takes longer than reading most files. */
const MAX_IDLE_MS = 10_000

const idleWorkers = new Map<Worker, number>()

const takeWorker = () => {
  const [found] = idleWorkers
  if (!found) return new Worker(new URL('./worker.ts', import.meta.url), { type: 'module' })
  const [worker, timer] = found
  clearTimeout(timer)
  idleWorkers.delete(worker)
  return worker
}

const keepWorker = (worker: Worker) => {
  const timer = window.setTimeout(() => {
    idleWorkers.delete(worker)
    worker.terminate()
  }, MAX_IDLE_MS)
  idleWorkers.set(worker, timer)
}

/** Has the page tell the person that a part of the program couldn't be loaded. In a worker, the event isn't sent by itself. */
const reportMissingPart = () => dispatchEvent(new Event('vite:preloadError'))

/**
 * Reads the text of a file. If that fails, or only works for a part, the result has a `reason`. Only a stop through `signal`
 * rejects.
 *
 * A worker reads one file at a time, so that a stop ends it at once. After it has failed to read a file, it isn't used again.
 */
export const readFileContent = async (
  file: File,
  { most = Number.POSITIVE_INFINITY, onProgress, signal }: Options = {},
): Promise<FileText> => {
  signal?.throwIfAborted()
  const category = getFileCategory(file)
  const nothing = (reason?: string): FileText => ({ text: null, category, length: 0, reason })
  if (category === 'image') return nothing((await canShow(file)) ? undefined : REASONS.noPicture)
  if (file.size > MAX_BYTES) return nothing(REASONS.huge)

  const worker = takeWorker()
  let isReusable = false
  let timer = 0
  let text = ''
  try {
    const reading = new Promise<FileText>(resolve => {
      const restartTimeout = () => {
        clearTimeout(timer)
        timer = window.setTimeout(() => resolve(nothing(REASONS.endless)), MAX_SILENCE_MS)
      }
      restartTimeout()
      worker.onmessage = ({ data }: MessageEvent<FromWorker>) => {
        restartTimeout()
        if ('done' in data) onProgress?.(data.done)
        else if ('piece' in data) text += data.piece
        // The PDF reader sends messages of its own, which are ignored.
        else if ('result' in data) {
          const { result, length } = data
          isReusable = result.text !== null
          if (result.reason === REASONS.notLoaded) reportMissingPart()
          resolve({ ...result, length, text: isReusable ? text : null })
        }
      }
      worker.onerror = () => {
        reportMissingPart()
        resolve(nothing(REASONS.notLoaded))
      }
      worker.postMessage({ file, most, language: i18nLocale() } satisfies ToWorker)
    })
    return await untilAborted(reading, signal)
  } finally {
    clearTimeout(timer)
    if (isReusable) keepWorker(worker)
    else worker.terminate()
  }
}
