import { parsed } from '../json'
import { linesIn, textIn } from '../lines'
import { newRecords } from '../records'
import { newScan } from '../scan'
import { McpFailure } from './failure'

/** The most that one answer may hold: 10 MB and what stands around them. Streams that never end come to it too. */
export const LARGEST = 12_000_000
/** What is nested further overflows the programs that walk through it. */
const DEEPEST = 100
/** A page that reads more values than this, or more lines of a stream, stands still meanwhile. */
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

/** Undefined for a text that is no JSON. */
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

/** Asks for what comes after an event. */
export type Resume = (lastEvent: string, retry: number) => Promise<Response>

/** A whole message. Of one that stands on several lines, a line may be JSON by itself, too. */
const messageIn = (text: string): Sent => {
  const said = parse(text)
  return said?.method || said?.id !== undefined ? said : undefined
}

/** The messages of a stream. Some servers close it while they work, and give the rest to whoever comes back for it. */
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
