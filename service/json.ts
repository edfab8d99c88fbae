import { parseJson } from '../common/json'
import { memoryShare } from './memory'
import { pause, runWithPauses, shouldPause } from './pause'

/** About how many characters are parsed or written at once. Strings of more than 128 kB take many times as long to build. */
const CHUNK_CHARS = 32 * 1024

/** More values than any request, record or outside service's response has. Many small ones cost far more than one long text. */
export const MAX_VALUES = 100_000

/** Whether the quote at this index is escaped, and so part of its string. */
const isEscaped = (json: string, quote: number) => {
  let slashes = 0
  while (json[quote - 1 - slashes] === '\\') slashes++
  return slashes % 2 === 1
}

const [QUOTE, COMMA, LIST, LIST_END, MAP, MAP_END] = Buffer.from('",[]{}')

/** Calls `visit` with each comma and bracket outside of strings, until it returns true. */
const scanDelimiters = (json: string, start: number, end: number, visit: (char: number, at: number) => boolean) => {
  for (let at = start; at < end; at++) {
    const char = json.charCodeAt(at)
    if (char === QUOTE) {
      do at = json.indexOf('"', at + 1)
      while (at > 0 && isEscaped(json, at))
      if (at < 0) return
    } else if (char === COMMA || char === LIST || char === LIST_END || char === MAP || char === MAP_END)
      if (visit(char, at)) return
  }
}

/** Counts the values of a JSON text, up to one more than `most`, without parsing it: that would take time for each value. */
const count = (json: string, most: number): number => {
  let values = 0
  scanDelimiters(json, 0, json.length, char => char !== LIST_END && char !== MAP_END && ++values > most)
  return values
}

export const hasTooManyValues = (json: string, most = MAX_VALUES): boolean => count(json, most) > most

/** Where the last value ends that still fits into a chunk from `start` on; -1 if the first one is longer than a chunk. */
const endOfChunk = (json: string, start: number) => {
  let end = -1
  let depth = 0
  scanDelimiters(json, start, Math.min(start + CHUNK_CHARS, json.length), (char, at) => {
    const opens = char === LIST || char === MAP
    // A value ends here: before a comma, or before the closing bracket of the list.
    if (!opens && depth === 0) end = at
    if (opens) depth++
    else if (char !== COMMA) depth--
    return depth < 0
  })
  return end
}

/** The characters of a JSON string up to its closing quote, or up to an escape sequence that is still incomplete. */
const STRING_CHARS = /^(?:[^"\\]+|\\u.{4}|\\[^u])*/

const tooManyValues = new Error('More values than anybody needs')

/** Parses JSON that came in pieces, and yields after each step. Throws if it is invalid or has too many values. */
function* read(pieces: Uint8Array[]): Generator<void, unknown> {
  const share = memoryShare.getStore()
  const decoder = new TextDecoder()
  let nextPiece = 0
  /** The decoded text, parsed up to `at`; `fill` keeps a chunk ahead of that. The input is parsed as a list with one value. */
  let json = '['
  let at = 0
  const fill = () => {
    // The request has ended: nobody needs the result, and its memory would no longer be counted.
    if (share?.isOpen() === false) throw tooManyValues
    while (json.length - at < CHUNK_CHARS && nextPiece < pieces.length) {
      json = json.slice(at) + decoder.decode(pieces[nextPiece++], { stream: true })
      if (nextPiece === pieces.length) json += ']'
      at = 0
    }
  }
  const nextChar = () => {
    do {
      fill()
      at += /^\s*/.exec(json.slice(at))![0].length
    } while (at === json.length && nextPiece < pieces.length)
    return json[at]
  }
  const expect = (char: string) => {
    if (nextChar() !== char) throw new SyntaxError(`There is no ${char}`)
    at++
  }

  let valuesLeft = MAX_VALUES + 1
  const countValues = (values: number) => {
    valuesLeft -= values
    if (valuesLeft < 0) throw tooManyValues
  }

  function* text() {
    let whole = ''
    expect('"')
    for (fill(); json[at] !== '"'; fill()) {
      const [chars] = STRING_CHARS.exec(json.slice(at, at + CHUNK_CHARS))!
      if (!chars) throw new SyntaxError('A text has no end')
      whole += JSON.parse(`"${chars}"`)
      at += chars.length
      yield
    }
    at++
    return whole
  }

  function* field(): Generator<void, [string, unknown]> {
    const key = yield* text()
    expect(':')
    return [key, yield* value()]
  }

  /** Parses a list or map. `toParts` splits several short parts that were parsed at once; `part` parses a single long one. */
  function* parts<Part>(brackets: string, toParts: (some: object) => Part[], part: () => Generator<void, Part>) {
    const [opening, closing] = brackets
    const parsed: Part[] = []
    for (expect(opening!); ; expect(',')) {
      nextChar()
      const end = endOfChunk(json, at)
      if (end < 0) {
        countValues(1)
        yield
        parsed.push(yield* part())
      } else {
        const text = opening + json.slice(at, end) + closing
        countValues(count(text, valuesLeft))
        const shortParts = toParts(JSON.parse(text))
        if (parsed.length && !shortParts.length) throw new SyntaxError('Nothing follows a comma')
        for (const one of shortParts) parsed.push(one)
        at = end
      }
      yield
      if (nextChar() === closing) break
    }
    at++
    return parsed
  }

  function* value(): Generator<void, unknown> {
    const char = nextChar()
    if (char === '{') return Object.fromEntries(yield* parts('{}', Object.entries, field))
    if (char === '[' || char === '"') return yield* char === '[' ? list() : text()
    const [leaf] = json.slice(at, at + CHUNK_CHARS).match(/^[^\s,\]}]*/)!
    at += leaf.length
    return JSON.parse(leaf)
  }
  const list = () => parts('[]', some => some as unknown[], value)

  const whole = yield* list()
  if (whole.length !== 1 || nextChar()) throw new SyntaxError('More follows')
  return whole[0]
}

/** About how many of `room` characters are left after writing a value; negative if it doesn't fit. */
const charsLeftAfter = (value: unknown, room: number): number => {
  if (typeof value === 'string') return room - value.length
  let left = room - 10
  if (typeof value !== 'object' || value === null) return left
  const list = Array.isArray(value) ? value : null
  const keys = list ?? Object.keys(value)
  for (let at = 0; at < keys.length && left >= 0; at++)
    left = list
      ? charsLeftAfter(list[at], left)
      : charsLeftAfter(value[keys[at] as keyof typeof value], left - keys[at].length)
  return left
}

/** Writes a value as JSON in pieces. `replacer` can change each value in it first, as with `JSON.stringify`. */
export function* jsonPieces(given: unknown, replacer?: (value: unknown) => unknown): Generator<string, void> {
  if (charsLeftAfter(given, CHUNK_CHARS) >= 0)
    return yield JSON.stringify(given, replacer && ((_, part) => replacer(part)))
  const value = replacer ? replacer(given) : given
  if (typeof value === 'string') {
    yield '"'
    for (let at = 0, end = 0; at < value.length; at = end) {
      // Both halves of an emoji stay together.
      end = at + CHUNK_CHARS + Number((value.charCodeAt(at + CHUNK_CHARS - 1) & 0xfc00) === 0xd800)
      yield JSON.stringify(value.slice(at, end)).slice(1, -1)
    }
    return yield '"'
  }
  const list = Array.isArray(value) ? value : null
  yield list ? '[' : '{'
  let before = ''
  /** Short parts that follow each other, which are written together. */
  let pending = list ? [] : Object.create(null)
  let room = CHUNK_CHARS
  const pendingText = () => {
    const text = JSON.stringify(pending, replacer && ((_, part) => (part === pending ? part : replacer(part)))).slice(
      1,
      -1,
    )
    return text && before + text
  }
  for (const [key, item] of list?.entries() ?? Object.entries(value as object)) {
    if (item === undefined && !list) continue
    const part = item ?? null
    room = charsLeftAfter(part, charsLeftAfter(key, room))
    if (room >= 0) {
      if (list) pending.push(part)
      else pending[key] = part
      continue
    }
    const text = pendingText()
    if (text) before = ','
    yield text + before + (list ? '' : `${JSON.stringify(key)}:`)
    yield* jsonPieces(part, replacer)
    before = ','
    pending = list ? [] : Object.create(null)
    room = CHUNK_CHARS
  }
  yield pendingText() + (list ? ']' : '}')
}

/** Like `jsonPieces`, but as bytes, and without the halves of emojis that a cut text may have: many services refuse those. */
export const jsonBuffers = async (value: unknown, replacer?: (value: unknown) => unknown): Promise<Buffer[]> => {
  const pieces: Buffer[] = []
  for (const text of jsonPieces(value, replacer)) {
    const whole = text.includes('\\ud')
      ? text.replace(/\\\\|\\ud[89a-f]../g, char => (char === '\\\\' ? char : '\ufffd'))
      : text
    pieces.push(Buffer.from(whole))
    if (shouldPause()) await pause()
  }
  return pieces
}

/** Bytes up to which JSON is parsed at once, which is as fast as finding its pieces. Strangers can't send more. */
const SMALL_JSON_BYTES = 64 * 1024

/** Parses JSON while other requests are served. Resolves to undefined if it is invalid; throws if it has too many values. */
export const parseJsonPieces = async (pieces: Uint8Array[]): Promise<unknown> => {
  if (pieces.reduce((size, { length }) => size + length, 0) <= SMALL_JSON_BYTES) {
    const json = new TextDecoder().decode(Buffer.concat(pieces))
    if (hasTooManyValues(json)) throw tooManyValues
    return parseJson(json)
  }
  return runWithPauses(read(pieces)).catch(error => {
    if (error === tooManyValues) throw error
  })
}

/** Parses the response of another service. Returns undefined if it is invalid or has too many values. */
export const readJson = (text: string): unknown => (hasTooManyValues(text) ? undefined : parseJson(text))
