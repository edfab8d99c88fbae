import { parsed } from '../common/json'
import { inPieces, isLong, rest } from './breath'

const [QUOTE, BACKSLASH, COMMA, LIST, MAP, LIST_END, MAP_END] = Buffer.from('"\\,[{]}')

/** About so many characters are read or written at once. Texts of more than 128 kB take many times as long to make. */
const PIECE = 32 * 1024

/** Whether the quote that stands here is part of its text. */
const isEscaped = (json: string, quote: number) => {
  let slashes = 0
  while (json.charCodeAt(quote - 1 - slashes) === BACKSLASH) slashes++
  return slashes % 2 === 1
}

/** More than any request, record or answer of a service outside has. Many small values cost far more than one long text. */
export const MOST_VALUES = 100_000

/** How many values a JSON text holds, up to where they are too many. That is asked before it is read, which takes its time for each. */
const count = (json: string, most: number): number => {
  let values = 0
  let isText = false
  for (let at = 0; at < json.length && values <= most; at++) {
    if (isText) {
      at = json.indexOf('"', at)
      if (at < 0) break
      isText = isEscaped(json, at)
      continue
    }
    const sign = json.charCodeAt(at)
    if (sign === QUOTE) isText = true
    else if (sign === COMMA || sign === LIST || sign === MAP) values++
  }
  return values
}

export const holdsMore = (json: string, most = MOST_VALUES): boolean => count(json, most) > most

/** Up to where the values that stand here, one after the other, are a piece; -1 when the first one alone is longer. */
const endOfSome = (json: string, begin: number) => {
  const last = Math.min(begin + PIECE, json.length)
  let end = -1
  let depth = 0
  let isText = false
  for (let at = begin; at < last; at++) {
    if (isText) {
      at = json.indexOf('"', at)
      if (at < 0) break
      isText = isEscaped(json, at)
      continue
    }
    const sign = json.charCodeAt(at)
    if (sign === QUOTE) isText = true
    else if (sign === LIST || sign === MAP) depth++
    else if (sign === LIST_END || sign === MAP_END) {
      if (!depth--) return at
    } else if (sign === COMMA && !depth) end = at
  }
  return end
}

/** Up to where a text goes that begins here: its quote, or else the last place where none of its signs is cut in two. */
const endOfText = (some: string) => {
  for (let end = some.indexOf('"'); end >= 0; end = some.indexOf('"', end + 1)) if (!isEscaped(some, end)) return end
  const slash = some.lastIndexOf('\\')
  // The longest sign has six characters.
  if (slash < 0 || slash <= some.length - 6) return some.length
  return isEscaped(some, slash) ? slash + 1 : slash
}

const tooMuch = new Error('More values than anybody needs')

/** Reads JSON that came in pieces, and stops after each. Fails where it is none, or holds too much. */
function* read(pieces: Uint8Array[]): Generator<void, unknown> {
  const decoder = new TextDecoder()
  let coming = 0
  /** What was decoded and isn't read yet begins at `at`: a piece at least, unless it is the end. */
  let json = ''
  let at = 0
  const fill = () => {
    while (json.length - at < PIECE && coming < pieces.length) {
      json = json.slice(at) + decoder.decode(pieces[coming++], { stream: true })
      at = 0
    }
  }
  const next = () => {
    do {
      fill()
      while (/\s/.test(json[at] ?? '')) at++
    } while (at === json.length && coming < pieces.length)
    return json[at]
  }
  const expect = (sign: string) => {
    if (next() !== sign) throw new SyntaxError(`There is no ${sign}`)
    at++
  }

  let left = MOST_VALUES
  const take = (values: number) => {
    left -= values
    if (left < 0) throw tooMuch
  }

  function* text() {
    let whole = ''
    expect('"')
    for (fill(); json[at] !== '"'; fill()) {
      const some = json.slice(at, at + PIECE)
      const end = endOfText(some)
      if (!end) throw new SyntaxError('A text has no end')
      whole += JSON.parse(`"${some.slice(0, end)}"`)
      at += end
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

  /** What stands between two brackets: `toParts` takes some of it apart, and `part` reads one that is long. */
  function* parts<Part>(brackets: string, toParts: (some: object) => Part[], part: () => Generator<void, Part>) {
    const [begin, end] = brackets
    const all: Part[] = []
    for (expect(begin!); ; expect(',')) {
      fill()
      const short = endOfSome(json, at)
      if (short < 0) {
        take(1)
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
    if (sign === '[') return yield* parts('[]', some => some as unknown[], value)
    if (sign === '{') return Object.fromEntries(yield* parts('{}', Object.entries, field))
    if (sign === '"') return yield* text()
    const [leaf] = json.slice(at, at + PIECE).match(/^[^\s,\]}]*/)!
    at += leaf.length
    return JSON.parse(leaf)
  }

  const whole = yield* value()
  if (next() !== undefined) throw new SyntaxError('More follows')
  return whole
}

/** What is left of so many characters after a value was written; less than nothing where it is longer. */
const roomAfter = (value: unknown, room: number): number => {
  if (typeof value === 'string') return room - value.length
  if (typeof value !== 'object' || value === null) return room - 10
  const list = Array.isArray(value) ? value : null
  const keys = list ?? Object.keys(value)
  let left = room - keys.length
  for (let at = 0; at < keys.length && left >= 0; at++)
    left = roomAfter(
      list ? list[at] : (value as Record<string, unknown>)[keys[at]],
      list ? left : left - keys[at].length,
    )
  return left
}

/** Writes what could be read from JSON, piece by piece, and each value as `form` has it. */
export function* written(given: unknown, form?: (value: unknown) => unknown): Generator<string, void> {
  const textOf = (short: unknown, isWhole: boolean) =>
    JSON.stringify(short, form && ((_, part) => (isWhole || part !== short ? form(part) : part)))
  if (roomAfter(given, PIECE) >= 0) return yield textOf(given, true)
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
  const map = value as Record<string, unknown>
  const keys = list ? [] : Object.keys(map)
  const { length } = list ?? keys
  let before = list ? '[' : '{'
  /** Those before this one that are still to be written, together. */
  let first = 0
  let room = PIECE
  for (let at = 0; at <= length; at++) {
    const part = list ? list[at] : map[keys[at]!]
    room = at < length ? roomAfter(part, room) : -1
    if (room >= 0) continue
    const some = list?.slice(first, at) ?? Object.fromEntries(keys.slice(first, at).map(key => [key, map[key]]))
    const text = textOf(some, false).slice(1, -1)
    if (text) {
      yield before + text
      before = ','
    }
    if (at === length) break
    yield list ? before : `${before}${JSON.stringify(keys[at])}:`
    yield* written(part, form)
    before = ','
    first = at + 1
    room = PIECE
  }
  yield list ? ']' : '}'
}

/** The same as bytes, for who sends them. Half of an emoji stays where a long text was cut, and many services refuse it. */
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

/** What came in pieces says as JSON, read while others are served; undefined for what is none. Fails where it holds too much. */
export const parsedInPieces = (pieces: Uint8Array[]): Promise<unknown> =>
  inPieces(read(pieces)).catch(error => {
    if (error === tooMuch) throw error
  })

/** What others answered; undefined for what is no JSON, or has values without end. */
export const readJson = (text: string): unknown => (holdsMore(text) ? undefined : parsed(text))
