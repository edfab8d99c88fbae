import { parsed } from '../common/json'
import { inPieces, isLong, rest } from './breath'
import { answering } from './memory'

/** About how many characters are parsed or written at once. Strings of more than 128 kB take many times as long to build. */
const PIECE = 32 * 1024

/** More values than any request, record or outside service's response has. Many small ones cost far more than one long text. */
export const MOST_VALUES = 100_000

/** Whether the quote at this index is escaped, and so part of its string. */
const isEscaped = (json: string, quote: number) => {
  let slashes = 0
  while (json[quote - 1 - slashes] === '\\') slashes++
  return slashes % 2 === 1
}

const [QUOTE, COMMA, LIST, LIST_END, MAP, MAP_END] = Buffer.from('",[]{}')

/** Calls `isLast` with each comma and bracket outside of strings, until it returns true. */
const goThrough = (json: string, begin: number, end: number, isLast: (sign: number, at: number) => boolean) => {
  for (let at = begin; at < end; at++) {
    const sign = json.charCodeAt(at)
    if (sign === QUOTE) {
      do at = json.indexOf('"', at + 1)
      while (at > 0 && isEscaped(json, at))
      if (at < 0) return
    } else if (sign === COMMA || sign === LIST || sign === LIST_END || sign === MAP || sign === MAP_END)
      if (isLast(sign, at)) return
  }
}

/** Counts the values of a JSON text, up to one more than `most`, without parsing it: that would take time for each value. */
const count = (json: string, most: number): number => {
  let values = 0
  goThrough(json, 0, json.length, sign => sign !== LIST_END && sign !== MAP_END && ++values > most)
  return values
}

export const holdsMore = (json: string, most = MOST_VALUES): boolean => count(json, most) > most

/** Where the last value ends that still fits into a piece from `begin` on; -1 if the first one is longer than a piece. */
const endOfSome = (json: string, begin: number) => {
  let end = -1
  let depth = 0
  goThrough(json, begin, Math.min(begin + PIECE, json.length), (sign, at) => {
    const opens = sign === LIST || sign === MAP
    // A value ends here: before a comma, or before the closing bracket of the list.
    if (!opens && depth === 0) end = at
    if (opens) depth++
    else if (sign !== COMMA) depth--
    return depth < 0
  })
  return end
}

/** The characters of a JSON string up to its closing quote, or up to an escape sequence that is still incomplete. */
const SIGNS = /^(?:[^"\\]+|\\u.{4}|\\[^u])*/

const tooMuch = new Error('More values than anybody needs')

/** Parses JSON that came in pieces, and yields after each step. Throws if it is invalid or has too many values. */
function* read(pieces: Uint8Array[]): Generator<void, unknown> {
  const share = answering.getStore()
  const decoder = new TextDecoder()
  let nextPiece = 0
  /** The decoded text, parsed up to `at`; `fill` keeps PIECE characters ahead. The input is parsed as a list with one value. */
  let json = '['
  let at = 0
  const fill = () => {
    // The request has ended: nobody needs the result, and its memory would no longer be counted.
    if (share?.isOpen() === false) throw tooMuch
    while (json.length - at < PIECE && nextPiece < pieces.length) {
      json = json.slice(at) + decoder.decode(pieces[nextPiece++], { stream: true })
      if (nextPiece === pieces.length) json += ']'
      at = 0
    }
  }
  const next = () => {
    do {
      fill()
      at += /^\s*/.exec(json.slice(at))![0].length
    } while (at === json.length && nextPiece < pieces.length)
    return json[at]
  }
  const expect = (sign: string) => {
    if (next() !== sign) throw new SyntaxError(`There is no ${sign}`)
    at++
  }

  let left = MOST_VALUES + 1
  const take = (values: number) => {
    left -= values
    if (left < 0) throw tooMuch
  }

  function* text() {
    let whole = ''
    expect('"')
    for (fill(); json[at] !== '"'; fill()) {
      const [some] = SIGNS.exec(json.slice(at, at + PIECE))!
      if (!some) throw new SyntaxError('A text has no end')
      whole += JSON.parse(`"${some}"`)
      at += some.length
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
    const [begin, end] = brackets
    const all: Part[] = []
    for (expect(begin!); ; expect(',')) {
      next()
      const short = endOfSome(json, at)
      if (short < 0) {
        take(1)
        yield
        all.push(yield* part())
      } else {
        const text = begin + json.slice(at, short) + end
        take(count(text, left))
        const some = toParts(JSON.parse(text))
        if (all.length && !some.length) throw new SyntaxError('Nothing follows a comma')
        for (const one of some) all.push(one)
        at = short
      }
      yield
      if (next() === end) break
    }
    at++
    return all
  }

  function* value(): Generator<void, unknown> {
    const sign = next()
    if (sign === '{') return Object.fromEntries(yield* parts('{}', Object.entries, field))
    if (sign === '[' || sign === '"') return yield* sign === '[' ? list() : text()
    const [leaf] = json.slice(at, at + PIECE).match(/^[^\s,\]}]*/)!
    at += leaf.length
    return JSON.parse(leaf)
  }
  const list = () => parts('[]', some => some as unknown[], value)

  const whole = yield* list()
  if (whole.length !== 1 || next()) throw new SyntaxError('More follows')
  return whole[0]
}

/** About how many of `room` characters are left after writing a value; negative if it doesn't fit. */
const roomAfter = (value: unknown, room: number): number => {
  if (typeof value === 'string') return room - value.length
  let left = room - 10
  if (typeof value !== 'object' || value === null) return left
  const list = Array.isArray(value) ? value : null
  const keys = list ?? Object.keys(value)
  for (let at = 0; at < keys.length && left >= 0; at++)
    left = list ? roomAfter(list[at], left) : roomAfter(value[keys[at] as keyof typeof value], left - keys[at].length)
  return left
}

/** Writes a value as JSON in pieces. `form` may replace each value in it first, like the replacer of `JSON.stringify`. */
export function* written(given: unknown, form?: (value: unknown) => unknown): Generator<string, void> {
  if (roomAfter(given, PIECE) >= 0) return yield JSON.stringify(given, form && ((_, part) => form(part)))
  const value = form ? form(given) : given
  if (typeof value === 'string') {
    yield '"'
    for (let at = 0, end = 0; at < value.length; at = end) {
      // Both halves of an emoji stay together.
      end = at + PIECE + Number((value.charCodeAt(at + PIECE - 1) & 0xfc00) === 0xd800)
      yield JSON.stringify(value.slice(at, end)).slice(1, -1)
    }
    return yield '"'
  }
  const list = Array.isArray(value) ? value : null
  yield list ? '[' : '{'
  let before = ''
  /** Short parts that follow each other, which are written together. */
  let some = list ? [] : Object.create(null)
  let room = PIECE
  const textOfSome = () => {
    const text = JSON.stringify(some, form && ((_, part) => (part === some ? part : form(part)))).slice(1, -1)
    return text && before + text
  }
  for (const [key, part] of list?.entries() ?? Object.entries(value as object)) {
    if (part === undefined) continue
    room = roomAfter(part, roomAfter(key, room))
    if (room >= 0) {
      if (list) some.push(part)
      else some[key] = part
      continue
    }
    const text = textOfSome()
    if (text) before = ','
    yield text + before + (list ? '' : `${JSON.stringify(key)}:`)
    yield* written(part, form)
    before = ','
    some = list ? [] : Object.create(null)
    room = PIECE
  }
  yield textOfSome() + (list ? ']' : '}')
}

/** Like `written`, but as bytes, and without the halves of emojis that a cut text may have: many services refuse those. */
export const writtenInPieces = async (value: unknown, form?: (value: unknown) => unknown): Promise<Buffer[]> => {
  const pieces: Buffer[] = []
  for (const text of written(value, form)) {
    const whole = text.includes('\\ud')
      ? text.replace(/\\\\|\\ud[89a-f]../g, sign => (sign === '\\\\' ? sign : '\ufffd'))
      : text
    pieces.push(Buffer.from(whole))
    if (isLong()) await rest()
  }
  return pieces
}

/** Bytes up to which JSON is parsed at once, which is as fast as finding its pieces. Strangers can't send more. */
const SHORT = 64 * 1024

/** Parses JSON while other requests are served. Resolves to undefined if it is invalid; throws if it has too many values. */
export const parsedInPieces = async (pieces: Uint8Array[]): Promise<unknown> => {
  if (pieces.reduce((size, { length }) => size + length, 0) <= SHORT) {
    const json = new TextDecoder().decode(Buffer.concat(pieces))
    if (holdsMore(json)) throw tooMuch
    return parsed(json)
  }
  return inPieces(read(pieces)).catch(error => {
    if (error === tooMuch) throw error
  })
}

/** Parses the response of another service. Returns undefined if it is invalid or has too many values. */
export const readJson = (text: string): unknown => (holdsMore(text) ? undefined : parsed(text))
