import type { Duplex } from 'node:stream'
import type { WebSocket } from 'ws'
import { report } from '../../log'
import type { Share } from '../../memory'
import { LARGEST } from './value'

type Piece = string | Buffer

/** A message in so many pieces. Of what is read only while it is being sent, the size is what waits in memory till then. */
export interface LongMessage {
  size: number
  pieces: number
  text: Iterable<Piece> | AsyncIterable<Piece>
}

export const FRAME = 64 * 1024
/** How much may wait for a client that doesn't read, and of a client that asks faster than it can be served. */
const MOST_WAITING = 64 * 1024 * 1024
const MOST_ASKED = 16 * 1024 * 1024

/** Both ways, a long message goes as a count of frames and then the frames. */
const frames = (message: string): string[] => {
  if (message.length <= FRAME) return [message]
  const parts: string[] = []
  for (let start = 0; start < message.length; ) {
    let end = Math.min(start + FRAME, message.length)
    // Each frame is encoded on its own, which half an emoji would not survive.
    if (end < message.length && (message.charCodeAt(end - 1) & 0xfc00) === 0xd800) end--
    parts.push(message.slice(start, end))
    start = end
  }
  return [String(parts.length), ...parts]
}

async function* longFrames({ pieces, text }: LongMessage) {
  yield String(pieces)
  yield* text
}

const sizeOf = (message: string | LongMessage) => (typeof message === 'string' ? message.length : message.size)

export interface Talk {
  /** How long the client's messages may be now. */
  longest(): number
  /** A whole message; the promise says when it has been dealt with. */
  heard(message: string): Promise<void>
  /** A message that is longer: only its beginning is known. */
  tooLong(beginning: string): void
  closed(): void
}

/** What comes before the content of a frame, at most. */
const HEAD = 14

/** Whole messages over one WebSocket, whose bytes come by `wire`, with a limit on everything that waits. */
export const talkOver = (socket: WebSocket, wire: Duplex, share: Share, { longest, heard, tooLong, closed }: Talk) => {
  /** By their number: taking the first one out of a long list would move all others. */
  const waiting = new Map<number, string | LongMessage>()
  let said = 0
  let waitingSize = 0
  let sending = false
  /** Whether the client has shown since the last ping that it is there. */
  let alive = true

  /** What came of a frame that isn't whole yet: it waits where it isn't seen. */
  let half = 0
  // Before the socket itself reads them.
  wire.prependListener('data', (bytes: Buffer) => {
    half += bytes.length
    share.hold(bytes.length)
  })
  const cameWhole = (frame: { length: number }) => {
    alive = true
    const size = Math.min(half, frame.length + HEAD)
    half -= size
    share.hold(-size)
  }

  const wait = (size: number) => {
    waitingSize += size
    share.hold(size)
  }

  /** What is said in one go also leaves in one: each time costs more than most messages do. */
  const together = () => {
    if (wire.writableCorked) return
    wire.cork()
    process.nextTick(() => wire.uncork())
  }

  const sendAll = async () => {
    sending = true
    for (const [number, message] of waiting) {
      waiting.delete(number)
      for await (const frame of typeof message === 'string' ? frames(message) : longFrames(message)) {
        if (socket.readyState !== socket.OPEN) return
        together()
        if (socket.bufferedAmount < FRAME * 16) socket.send(frame, { binary: false })
        else {
          await new Promise(sent => socket.send(frame, { binary: false }, sent))
          alive = true
        }
      }
      if (socket.readyState !== socket.OPEN) return
      wait(-sizeOf(message))
    }
    sending = false
  }

  const send = (message: string | LongMessage) => {
    if (socket.readyState !== socket.OPEN) return
    if (waitingSize > MOST_WAITING) return socket.terminate()
    waiting.set(said++, message)
    wait(sizeOf(message))
    if (!sending)
      sendAll().catch(error => {
        report('Live database', error)
        socket.terminate()
      })
  }

  let expected = 0
  /** Whether a frame came since the last ping. */
  let goesOn = false
  let parts: string[] = []
  let kept = 0
  let isCut = false
  let asked = 0
  /** Jobs that have to end before more is read. One may be a sign-in, after which the client may say more. */
  let busy = 0
  const isTooLong = (size: number) => size > (busy ? LARGEST : longest())

  const readOn = () => {
    if (socket.isPaused && !busy && asked < MOST_ASKED / 2) socket.resume()
  }

  const readAfter = async <T>(job: Promise<T>): Promise<T> => {
    busy++
    socket.pause()
    try {
      return await job
    } finally {
      busy--
      readOn()
    }
  }

  const take = async (message: string) => {
    const cost = message.length + 1000
    asked += cost
    share.hold(cost)
    if (asked > MOST_ASKED) socket.pause()
    await heard(message)
    asked -= cost
    share.hold(-cost)
    readOn()
  }

  /** Keeps a frame of the message that is coming. */
  const keep = (frame: string) => {
    parts.push(frame)
    kept += frame.length
    share.hold(frame.length)
  }
  const forget = () => {
    share.hold(-kept)
    parts = []
    kept = 0
  }

  socket.on('message', data => {
    cameWhole(data as Buffer)
    goesOn = true
    const frame = data.toString()
    if (!expected) {
      // A bare number is the count of frames to come; 0 only keeps the connection open.
      if (/^\d{1,6}$/.test(frame)) expected = Number(frame)
      else if (isTooLong(frame.length)) tooLong(frame)
      else void take(frame)
      isCut = false
      return
    }
    expected--
    if (!isCut) keep(frame)
    // What is left out is missing for good, even when more is allowed later.
    isCut ||= isTooLong(kept)
    if (isCut && parts.length > 1) {
      const [beginning] = parts
      forget()
      keep(beginning!)
    }
    if (expected) return
    const message = parts.join('')
    forget()
    if (isCut) tooLong(message)
    else void take(message)
  })

  // A client that vanished without a word is found out by its silence, and one that stopped in the middle by the rest.
  const pulse = setInterval(() => {
    if (!alive || (expected && !goesOn && !socket.isPaused)) return socket.terminate()
    alive = false
    goesOn = false
    socket.ping()
  }, 30_000)
  pulse.unref()
  socket.on('pong', cameWhole)
  socket.on('error', () => socket.terminate())
  socket.on('close', () => {
    clearInterval(pulse)
    share.end()
    closed()
  })

  return { send, readAfter }
}
