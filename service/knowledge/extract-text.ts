import { basename, join, resolve } from 'node:path'
import { Worker } from 'node:worker_threads'
import { Refusal } from '../api/refusal'
import { report } from '../log'
import type { DocumentToRead, ExtractedText, ReaderMessage } from './reader'

/** The build puts the reader beside the service; tests run the service from its source, and take the built reader. */
const READER = join(
  basename(import.meta.dirname) === 'knowledge'
    ? resolve(process.env.VELMORA_DIST ?? 'dist', 'service')
    : import.meta.dirname,
  'reader.js',
)

/** Documents that are read at the same time: each takes a processor and some hundred megabytes. */
const MAX_WORKERS = 2
/** Milliseconds without progress after which a document counts as unreadable. */
const PROGRESS_TIMEOUT_MS = 60_000
/** Milliseconds for a whole document: even a small file can have thousands of pages that each take seconds. */
const documentTimeoutMs = ({ length }: Uint8Array) => 120_000 + (30_000 * length) / 2 ** 20

/** Milliseconds that an idle worker is kept for the next document. Starting one takes longer than most documents. */
const IDLE_WORKER_MS = 30_000

const idleWorkers = new Map<Worker, NodeJS.Timeout>()

const start = () => {
  const worker = new Worker(READER, { resourceLimits: { maxOldGenerationSizeMb: 1024 } })
  // Without a listener, an error of an idle worker would end the service. `run` has its own for a busy one.
  worker.on('error', () => {})
  worker.once('exit', () => idleWorkers.delete(worker))
  return worker
}

const takeWorker = () => {
  const [idle] = idleWorkers
  if (!idle) return start()
  const [worker, idleTimer] = idle
  clearTimeout(idleTimer)
  idleWorkers.delete(worker)
  worker.ref()
  return worker
}

const releaseWorker = (worker: Worker) => {
  idleWorkers.set(worker, setTimeout(() => worker.terminate(), IDLE_WORKER_MS).unref())
  // An idle worker must not keep the service from ending.
  worker.unref()
}

let busyWorkers = 0
const waiting: (() => void)[] = []

/** Reads a document in a worker. After any trouble, the worker is ended instead of reused. */
const run = (document: DocumentToRead, signal: AbortSignal) =>
  new Promise<ExtractedText>((done, fail) => {
    const worker = takeWorker()
    const end = (settle: () => void, isSound = false) => {
      clearTimeout(progressTimer)
      clearTimeout(totalTimer)
      signal.removeEventListener('abort', onAbort)
      worker.off('message', onMessage).off('error', onError)
      if (isSound) releaseWorker(worker)
      else void worker.terminate()
      settle()
    }
    const unreadable = () => end(() => fail(new Refusal(400, 'O arquivo está danificado e não pôde ser lido.')))
    const onAbort = () => end(() => fail(signal.reason))
    const onMessage = (message: ReaderMessage) => {
      if ('read' in message) end(() => done(message.read), true)
      else if ('reason' in message) end(() => fail(new Refusal(400, message.reason)))
      else {
        clearTimeout(progressTimer)
        progressTimer = setTimeout(unreadable, PROGRESS_TIMEOUT_MS)
      }
    }
    const onError = (error: Error) => {
      report('[service] A document could not be read', error)
      unreadable()
    }
    const totalTimer = setTimeout(unreadable, documentTimeoutMs(document.bytes))
    let progressTimer = setTimeout(unreadable, PROGRESS_TIMEOUT_MS)
    signal.addEventListener('abort', onAbort)
    worker.on('message', onMessage).on('error', onError)
    // The bytes move to the worker instead of being copied.
    worker.postMessage(document, [document.bytes.buffer])
  })

/** Reads a document or page in a thread of its own, so that nothing in it can block or harm the service. */
export const extractText = async (document: DocumentToRead, signal: AbortSignal): Promise<ExtractedText> => {
  while (busyWorkers >= MAX_WORKERS) await new Promise<void>(next => waiting.push(next))
  busyWorkers++
  try {
    signal.throwIfAborted()
    return await run(document, signal)
  } finally {
    busyWorkers--
    waiting.shift()?.()
  }
}
