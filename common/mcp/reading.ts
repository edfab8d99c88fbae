import { parseJson } from '../json'
import { newJsonScan } from '../json-scan'
import { linesIn, textPieces } from '../lines'
import { newRecordParser } from '../record-parser'
import { McpFailure } from './failure'

/** The most characters of one response: 10 MB of content and what is around it. It also ends endless streams. */
export const MAX_RESPONSE_CHARS = 12_000_000
/** JSON that is nested deeper would overflow the stack of the code that walks through it. */
const MAX_DEPTH = 100
/** More values, or more lines of a stream, would freeze the page while it reads them. */
const MAX_VALUES = 200_000

async function* limitedPieces(body: ReadableStream<Uint8Array> | null) {
  let size = 0
  for await (const piece of body ? textPieces(body) : []) {
    size += piece.length
    if (size > MAX_RESPONSE_CHARS) throw new McpFailure('tooMuch')
    yield piece
  }
}

async function* limitedLines(body: ReadableStream<Uint8Array> | null) {
  let count = 0
  for await (const line of linesIn(limitedPieces(body))) {
    if (++count > MAX_VALUES) throw new McpFailure('tooMuch')
    yield line
  }
}

// biome-ignore lint/suspicious/noExplicitAny: whatever a stranger sent; each reader checks what it takes
export type UntrustedJson = any

/** Returns undefined for invalid JSON. */
export const parseUntrusted = (text: string): UntrustedJson => {
  const scan = newJsonScan()
  scan.add(text)
  if (scan.deepest > MAX_DEPTH || scan.values > MAX_VALUES) throw new McpFailure('tooMuch')
  return parseJson(text)
}

export const readJson = async ({ body }: Response): Promise<UntrustedJson> => {
  const pieces: string[] = []
  for await (const piece of limitedPieces(body)) pieces.push(piece)
  return parseUntrusted(pieces.join(''))
}

/** Requests the events of a stream after `lastEvent`, once `retry` milliseconds have passed. */
export type Resume = (lastEvent: string, retry: number) => Promise<Response>

/** A complete message. One line of a longer message may be valid JSON, too, but usually has neither a method nor an id. */
const messageIn = (text: string): UntrustedJson => {
  const message = parseUntrusted(text)
  return message?.method || message?.id !== undefined ? message : undefined
}

/** Yields the messages of a stream. Some servers close it while they work: `resume` then gets the rest. */
export async function* messagesIn(stream: Response, resume?: Resume): AsyncGenerator<UntrustedJson> {
  const records = newRecordParser(messageIn)
  let lastEvent = ''
  let retry = 1000
  for await (const line of limitedLines(stream.ok ? stream.body : null)) {
    const colon = line.indexOf(':')
    const field = line.slice(0, colon).trim()
    const text = line.slice(colon + 1).trim()
    if (field === 'id') lastEvent = text
    if (field === 'retry') retry = Math.max(100, Number(text) || 0)
    // Other lines, such as a server's log, belong to no message, even if they look like JSON.
    if (field === 'data' || !line.trim()) yield* records.add(`${line}\n`)
  }
  if (lastEvent && resume) yield* messagesIn(await resume(lastEvent, retry), resume)
}
