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

/** Stops after each piece. Answers whether the text holds more values than this. */
function* count(json: string, most: number): Generator<void, boolean> {
  let values = 0
  let isText = false
  let end = PIECE
  for (let at = 0; at < json.length && values <= most; at++) {
    if (at > end) {
      yield
      end = at + PIECE
    }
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
  return values > most
}

/** Whether a JSON text holds more values than this. It is asked before the text is read, which takes its time for each. */
export const holdsMore = (json: string, most: number): boolean => {
  const counting = count(json, most)
  for (;;) {
    const { done, value } = counting.next()
    if (done) return value
  }
}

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

/** Reads a long JSON text, and stops after each piece. Fails where it is none. */
function* read(json: string): Generator<void, unknown> {
  let at = 0
  const next = () => {
    while (/\s/.test(json[at] ?? '')) at++
    return json[at]
  }
  const expect = (sign: string) => {
    if (next() !== sign) throw new SyntaxError(`There is no ${sign} at ${at}`)
    at++
  }

  function* text() {
    let whole = ''
    for (expect('"'); json[at] !== '"'; ) {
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
      const short = endOfSome(json, at)
      if (short < 0) all.push(yield* part())
      else {
        const some = toParts(JSON.parse(begin + json.slice(at, short) + end))
        if (all.length && !some.length) throw new SyntaxError(`Nothing follows the comma at ${at}`)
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
    return yield* text()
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

/** More than any answer of a service outside has. */
const MOST = 100_000

/** The same for a text of any length: others are served in between. */
export const holdsMoreInPieces = (json: string, most: number): Promise<boolean> => inPieces(count(json, most))

/** The text of what came in pieces. */
export const textOf = async (pieces: Uint8Array[]) => {
  const decoder = new TextDecoder()
  let text = ''
  for (const piece of pieces) {
    text += decoder.decode(piece, { stream: true })
    if (isLong()) await rest()
  }
  return text + decoder.decode()
}

/** The same as `parsed` for a text of any length. */
export const parsedInPieces = async (text: string): Promise<unknown> =>
  text.length > PIECE ? inPieces(read(text)).catch(() => undefined) : parsed(text)

/** What others answered; undefined for what is no JSON, or has values without end. */
export const readJson = (text: string): unknown => (holdsMore(text, MOST) ? undefined : parsed(text))

/** The same for an answer of any length. */
export const readJsonInPieces = async (text: string): Promise<unknown> =>
  (await holdsMoreInPieces(text, MOST)) ? undefined : parsedInPieces(text)
