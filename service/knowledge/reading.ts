import { basename, join, resolve } from 'node:path'
import { Worker } from 'node:worker_threads'
import { Refusal } from '../api/refusal'
import { report } from '../log'
import type { FromReader, ReadText, ToRead } from './reader'

/** The build puts the reader beside the service; tests run the service from its source, and take the built reader. */
const READER = join(
  basename(import.meta.dirname) === 'knowledge'
    ? resolve(process.env.VELMORA_DIST ?? 'dist', 'service')
    : import.meta.dirname,
  'reader.js',
)

/** Documents that are read at the same time: each takes a processor and some hundred megabytes. */
const MOST = 2
/** Milliseconds without progress after which a document counts as unreadable. */
const PATIENCE = 60_000
/** Milliseconds for a whole document: even a small file can have thousands of pages that each take seconds. */
const longest = ({ length }: Uint8Array) => 120_000 + (30_000 * length) / 2 ** 20

/** Milliseconds that an idle worker is kept for the next document. Starting one takes longer than most documents. */
const REST = 30_000

const resting = new Map<Worker, NodeJS.Timeout>()

const start = () => {
  const worker = new Worker(READER, { resourceLimits: { maxOldGenerationSizeMb: 1024 } })
  // Without a listener, an error of an idle worker would end the service. `run` has its own for a busy one.
  worker.on('error', () => {})
  worker.once('exit', () => resting.delete(worker))
  return worker
}

const wake = () => {
  const [found] = resting
  if (!found) return start()
  const [worker, end] = found
  clearTimeout(end)
  resting.delete(worker)
  worker.ref()
  return worker
}

const rest = (worker: Worker) => {
  resting.set(worker, setTimeout(() => worker.terminate(), REST).unref())
  // An idle worker must not keep the service from ending.
  worker.unref()
}

let reading = 0
const waiting: (() => void)[] = []

/** Reads a document in a worker. After any trouble, the worker is ended instead of reused. */
const run = (asked: ToRead, signal: AbortSignal) =>
  new Promise<ReadText>((done, fail) => {
    const worker = wake()
    const end = (settle: () => void, isSound = false) => {
      clearTimeout(patience)
      clearTimeout(whole)
      signal.removeEventListener('abort', stop)
      worker.off('message', hear).off('error', failed)
      if (isSound) rest(worker)
      else void worker.terminate()
      settle()
    }
    const unreadable = () => end(() => fail(new Refusal(400, 'O arquivo está danificado e não pôde ser lido.')))
    const stop = () => end(() => fail(signal.reason))
    const hear = (told: FromReader) => {
      if ('read' in told) end(() => done(told.read), true)
      else if ('reason' in told) end(() => fail(new Refusal(400, told.reason)))
      else {
        clearTimeout(patience)
        patience = setTimeout(unreadable, PATIENCE)
      }
    }
    const failed = (error: Error) => {
      report('[service] A document could not be read', error)
      unreadable()
    }
    const whole = setTimeout(unreadable, longest(asked.bytes))
    let patience = setTimeout(unreadable, PATIENCE)
    signal.addEventListener('abort', stop)
    worker.on('message', hear).on('error', failed)
    // The bytes move to the worker instead of being copied.
    worker.postMessage(asked, [asked.bytes.buffer])
  })

/** Reads a document or page in a thread of its own, so that nothing in it can block or harm the service. */
export const readText = async (asked: ToRead, signal: AbortSignal): Promise<ReadText> => {
  while (reading >= MOST) await new Promise<void>(next => waiting.push(next))
  reading++
  try {
    signal.throwIfAborted()
    return await run(asked, signal)
  } finally {
    reading--
    waiting.shift()?.()
  }
}
