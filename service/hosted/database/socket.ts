import type { WebSocket } from 'ws'

type Piece = string | Buffer

/** A message in so many pieces. What is read only while it is being sent has no size: it never waits in memory. */
export interface LongMessage {
  size: number
  pieces: number
  text: Iterable<Piece> | AsyncIterable<Piece>
}

const FRAME = 64 * 1024
const LONGEST_REQUEST = 16 * 1024 * 1024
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
  /** A whole message; the promise says when it has been dealt with. */
  heard(message: string): Promise<void>
  /** A message over 16 MB: only its beginning is known. */
  tooLong(beginning: string): void
  closed(): void
}

/** Whole messages over one WebSocket, with a limit on everything that waits. */
export const talkOver = (socket: WebSocket, { heard, tooLong, closed }: Talk) => {
  const waiting: (string | LongMessage)[] = []
  let waitingSize = 0
  let sending = false
  /** Whether the client has shown since the last ping that it is there. */
  let alive = true

  const sendAll = async () => {
    sending = true
    for (let message = waiting.shift(); message !== undefined; message = waiting.shift()) {
      for await (const frame of typeof message === 'string' ? frames(message) : longFrames(message)) {
        if (socket.readyState !== socket.OPEN) return
        if (socket.bufferedAmount < FRAME * 16) socket.send(frame, { binary: false })
        else {
          await new Promise(sent => socket.send(frame, { binary: false }, sent))
          alive = true
        }
      }
      waitingSize -= sizeOf(message)
    }
    sending = false
  }

  const send = (message: string | LongMessage) => {
    if (waitingSize > MOST_WAITING) return socket.terminate()
    waiting.push(message)
    waitingSize += sizeOf(message)
    if (!sending)
      sendAll().catch(error => {
        console.error('Live database:', error)
        socket.terminate()
      })
  }

  let expected = 0
  let parts: string[] = []
  let length = 0
  let asked = 0

  const take = async (message: string) => {
    const cost = message.length + 1000
    asked += cost
    if (asked > MOST_ASKED) socket.pause()
    await heard(message)
    asked -= cost
    if (socket.isPaused && asked < MOST_ASKED / 2) socket.resume()
  }

  socket.on('message', data => {
    alive = true
    const frame = data.toString()
    if (!expected) {
      // A bare number is the count of frames to come; 0 only keeps the connection open.
      if (!/^\d{1,6}$/.test(frame)) return void take(frame)
      expected = Number(frame)
      parts = []
      length = 0
      return
    }
    expected--
    length += frame.length
    if (length <= LONGEST_REQUEST) parts.push(frame)
    else parts.length = 1
    if (expected) return
    if (length <= LONGEST_REQUEST) void take(parts.join(''))
    else tooLong(parts[0]!)
    parts = []
  })

  // A client that vanished without a word is found out by its silence.
  const pulse = setInterval(() => {
    if (!alive) return socket.terminate()
    alive = false
    socket.ping()
  }, 30_000)
  pulse.unref()
  socket.on('pong', () => {
    alive = true
  })
  socket.on('error', () => socket.terminate())
  socket.on('close', () => {
    clearInterval(pulse)
    closed()
  })

  return { send }
}
