import { parsed } from '../json'
import { linesIn, textIn } from '../lines'
import { newRecords } from '../records'
import { newScan } from '../scan'
import { McpFailure } from './failure'

/** The most characters of one response: 10 MB of content and what is around it. It also ends endless streams. */
export const LARGEST = 12_000_000
/** JSON that is nested deeper would overflow the stack of the code that walks through it. */
const DEEPEST = 100
/** More values, or more lines of a stream, would freeze the page while it reads them. */
const MOST_VALUES = 200_000

async function* pieces(body: ReadableStream<Uint8Array> | null) {
  let size = 0
  for await (const piece of body ? textIn(body) : []) {
    size += piece.length
    if (size > LARGEST) throw new McpFailure('tooMuch')
    yield piece
  }
}

async function* lines(body: ReadableStream<Uint8Array> | null) {
  let count = 0
  for await (const line of linesIn(pieces(body))) {
    if (++count > MOST_VALUES) throw new McpFailure('tooMuch')
    yield line
  }
}

// biome-ignore lint/suspicious/noExplicitAny: whatever a stranger sent; each reader checks what it takes
export type Sent = any

/** Returns undefined for invalid JSON. */
export const parse = (text: string): Sent => {
  const scan = newScan()
  scan.add(text)
  if (scan.deepest > DEEPEST || scan.values > MOST_VALUES) throw new McpFailure('tooMuch')
  return parsed(text)
}

export const readJson = async ({ body }: Response): Promise<Sent> => {
  const all: string[] = []
  for await (const piece of pieces(body)) all.push(piece)
  return parse(all.join(''))
}

/** Requests the events of a stream after `lastEvent`, once `retry` milliseconds have passed. */
export type Resume = (lastEvent: string, retry: number) => Promise<Response>

/** A complete message. One line of a message on several lines may be valid JSON, too, but has neither a method nor an id. */
const messageIn = (text: string): Sent => {
  const message = parse(text)
  return message?.method || message?.id !== undefined ? message : undefined
}

/** Yields the messages of a stream. Some servers close it while they work: `resume` then gets the rest. */
export async function* messagesIn(stream: Response, resume?: Resume): AsyncGenerator<Sent> {
  const records = newRecords(messageIn)
  let lastEvent = ''
  let retry = 1000
  for await (const line of lines(stream.ok ? stream.body : null)) {
    const colon = line.indexOf(':')
    const field = line.slice(0, colon).trim()
    const text = line.slice(colon + 1).trim()
    if (field === 'id') lastEvent = text
    if (field === 'retry') retry = Math.max(100, Number(text) || 0)
    yield* records.add(`${line}\n`)
  }
  if (lastEvent && resume) yield* messagesIn(await resume(lastEvent, retry), resume)
}
