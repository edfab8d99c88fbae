import { basename, join, resolve } from 'node:path'
import { Worker } from 'node:worker_threads'
import { Refusal } from '../api/route'
import { report } from '../log'
import type { FromReader, ReadText, ToRead } from './reader'

/** The build puts the reader beside the service; tests run the service from its source, and take the built reader. */
const READER = join(
  basename(import.meta.dirname) === 'knowledge'
    ? resolve(process.env.VELMORA_DIST ?? 'dist', 'service')
    : import.meta.dirname,
  'reader.js',
)

/** Documents that are read at once: each takes a processor and some hundred megabytes. */
const MOST = 2
/** Milliseconds without progress after which a document counts as unreadable. */
const PATIENCE = 60_000
/** Milliseconds for the whole of it: a small file can have thousands of pages that each take seconds. */
const longest = ({ length }: Uint8Array) => 120_000 + (30_000 * length) / 2 ** 20

let reading = 0
const waiting: (() => void)[] = []

const run = (asked: ToRead, signal: AbortSignal) =>
  new Promise<ReadText>((done, fail) => {
    // The worker takes the bytes away.
    const time = longest(asked.bytes)
    const worker = new Worker(READER, {
      workerData: asked,
      transferList: [asked.bytes.buffer],
      resourceLimits: { maxOldGenerationSizeMb: 1024 },
    })
    const unreadable = () => end(() => fail(new Refusal(400, 'O arquivo está danificado e não pôde ser lido.')))
    const whole = setTimeout(unreadable, time)
    let patience = setTimeout(unreadable, PATIENCE)
    const stop = () => end(() => fail(signal.reason))
    const end = (settle: () => void) => {
      clearTimeout(patience)
      clearTimeout(whole)
      signal.removeEventListener('abort', stop)
      void worker.terminate()
      settle()
    }
    signal.addEventListener('abort', stop)
    worker.on('message', (told: FromReader) => {
      if ('read' in told) end(() => done(told.read))
      else if ('reason' in told) end(() => fail(new Refusal(400, told.reason)))
      else {
        clearTimeout(patience)
        patience = setTimeout(unreadable, PATIENCE)
      }
    })
    worker.once('error', error => {
      report('[service] A document could not be read', error)
      unreadable()
    })
  })

/** Reads a document or page in a thread of its own, so that nothing in it holds up or harms the service. */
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
