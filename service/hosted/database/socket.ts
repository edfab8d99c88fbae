import type { Duplex } from 'node:stream'
import type { WebSocket } from 'ws'
import { report } from '../../log'
import type { MemoryShare } from '../../memory'
import { MAX_MESSAGE_CHARS } from './value'

type Piece = string | Buffer

/** A message in pieces. Some are only read from the store when they are sent: `size` is what waits in memory until then. */
export interface LongMessage {
  size: number
  pieces: number
  text: Iterable<Piece> | AsyncIterable<Piece>
}

export const MAX_FRAME_LENGTH = 64 * 1024
/** Characters that may wait for a client that doesn't read, and from a client that sends faster than it can be served. */
const MAX_UNSENT_CHARS = 64 * 1024 * 1024
const MAX_UNANSWERED_CHARS = 16 * 1024 * 1024

/** In both directions, a long message is sent as the number of its frames, and then the frames. */
const frames = (message: string): string[] => {
  if (message.length <= MAX_FRAME_LENGTH) return [message]
  const parts: string[] = []
  for (let start = 0; start < message.length; ) {
    let end = Math.min(start + MAX_FRAME_LENGTH, message.length)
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

export interface MessageHandlers {
  /** How long the client's messages may currently be. */
  maxLength(): number
  /** Handles a whole message, and resolves when that is done. */
  onMessage(message: string): Promise<void>
  /** Handles a message longer than `maxLength()`, of which only the beginning was kept. */
  onTooLong(beginning: string): void
  onClose(): void
}

/** Longest header of a WebSocket frame, in bytes. */
const MAX_HEADER_BYTES = 14

/** Sends and receives whole messages over one WebSocket, with a limit on everything that waits. `wire` is its TCP socket. */
export const openMessageSocket = (
  socket: WebSocket,
  wire: Duplex,
  share: MemoryShare,
  { maxLength, onMessage, onTooLong, onClose }: MessageHandlers,
) => {
  /** Messages to be sent, by number. In an array, removing the first of many would move all others. */
  const waiting = new Map<number, string | LongMessage>()
  let nextNumber = 0
  let waitingSize = 0
  let sending = false
  /** Whether the client has shown since the last ping that it is there. */
  let alive = true

  /** Bytes of a frame that hasn't arrived completely, and so still waits inside of `socket`. */
  let incomplete = 0
  // Prepended, to count the bytes before `socket` reads them.
  wire.prependListener('data', (bytes: Buffer) => {
    incomplete += bytes.length
    share.hold(bytes.length)
  })
  const frameArrived = (frame: { length: number }) => {
    alive = true
    const size = Math.min(incomplete, frame.length + MAX_HEADER_BYTES)
    incomplete -= size
    share.hold(-size)
  }

  const countWaiting = (size: number) => {
    waitingSize += size
    share.hold(size)
  }

  /** Collects everything that is sent in the same tick into one write, since each write costs more than most messages do. */
  const corkWrites = () => {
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
        corkWrites()
        if (socket.bufferedAmount < MAX_FRAME_LENGTH * 16) socket.send(frame, { binary: false })
        else {
          await new Promise(sent => socket.send(frame, { binary: false }, sent))
          alive = true
        }
      }
      if (socket.readyState !== socket.OPEN) return
      countWaiting(-sizeOf(message))
    }
    sending = false
  }

  const send = (message: string | LongMessage) => {
    if (socket.readyState !== socket.OPEN) return
    if (waitingSize > MAX_UNSENT_CHARS) return socket.terminate()
    waiting.set(nextNumber++, message)
    countWaiting(sizeOf(message))
    if (!sending)
      sendAll().catch(error => {
        report('Live database', error)
        socket.terminate()
      })
  }

  let framesLeft = 0
  /** Whether a frame came since the last ping. */
  let isReceiving = false
  let parts: string[] = []
  let keptSize = 0
  let isCut = false
  let unanswered = 0
  /** Jobs that have to end before more is read. One may be a sign-in, after which longer messages are allowed. */
  let busy = 0
  const isTooLong = (size: number) => size > (busy ? MAX_MESSAGE_CHARS : maxLength())

  const readOn = () => {
    if (socket.isPaused && !busy && unanswered < MAX_UNANSWERED_CHARS / 2) socket.resume()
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

  const handle = async (message: string) => {
    const cost = message.length + 1000
    unanswered += cost
    share.hold(cost)
    if (unanswered > MAX_UNANSWERED_CHARS) socket.pause()
    await onMessage(message)
    unanswered -= cost
    share.hold(-cost)
    readOn()
  }

  /** Keeps a frame of a message that isn't complete yet. */
  const keep = (frame: string) => {
    parts.push(frame)
    keptSize += frame.length
    share.hold(frame.length)
  }
  const forget = () => {
    share.hold(-keptSize)
    parts = []
    keptSize = 0
  }

  socket.on('message', data => {
    frameArrived(data as Buffer)
    isReceiving = true
    const frame = data.toString()
    if (!framesLeft) {
      // A bare number is the count of frames to come; 0 only keeps the connection open.
      if (/^\d{1,6}$/.test(frame)) framesLeft = Number(frame)
      else if (isTooLong(frame.length)) onTooLong(frame)
      else void handle(frame)
      isCut = false
      return
    }
    framesLeft--
    if (!isCut) keep(frame)
    // Once frames are dropped, the message stays incomplete, even if longer ones are allowed later.
    isCut ||= isTooLong(keptSize)
    if (isCut && parts.length > 1) {
      const [beginning] = parts
      forget()
      keep(beginning!)
    }
    if (framesLeft) return
    const message = parts.join('')
    forget()
    if (isCut) onTooLong(message)
    else void handle(message)
  })

  // Drops a client that no longer answers, or that has stopped in the middle of a message.
  const pulse = setInterval(() => {
    if (!alive || (framesLeft && !isReceiving && !socket.isPaused)) return socket.terminate()
    alive = false
    isReceiving = false
    socket.ping()
  }, 30_000)
  pulse.unref()
  socket.on('pong', frameArrived)
  socket.on('error', () => socket.terminate())
  socket.on('close', () => {
    clearInterval(pulse)
    share.end()
    onClose()
  })

  return { send, readAfter }
}
