import { parsed } from '../common/json'
import { inPieces, isLong, rest } from './breath'
import { answering } from './memory'

/** About so many characters are read or written at once. Texts of more than 128 kB take many times as long to make. */
const PIECE = 32 * 1024

/** More than any request, record or answer of a service outside has. Many small values cost far more than one long text. */
export const MOST_VALUES = 100_000

/** Whether the quote that stands here is part of its text. */
const isEscaped = (json: string, quote: number) => {
  let slashes = 0
  while (json[quote - 1 - slashes] === '\\') slashes++
  return slashes % 2 === 1
}

const [QUOTE, COMMA, LIST, LIST_END, MAP, MAP_END] = Buffer.from('",[]{}')

/** Goes through the commas and brackets that belong to no text, up to the last that is wanted. */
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

/** How many values a JSON text holds, up to where they are too many. That is asked before it is read, which takes its time for each. */
const count = (json: string, most: number): number => {
  let values = 0
  goThrough(json, 0, json.length, sign => sign !== LIST_END && sign !== MAP_END && ++values > most)
  return values
}

export const holdsMore = (json: string, most = MOST_VALUES): boolean => count(json, most) > most

/** Up to where the values that stand here, one after the other, are a piece; -1 when the first one alone is longer. */
const endOfSome = (json: string, begin: number) => {
  let end = -1
  let depth = 0
  goThrough(json, begin, Math.min(begin + PIECE, json.length), (sign, at) => {
    const opens = sign === LIST || sign === MAP
    // A value of this list ends here, before its comma or before the bracket behind the last one.
    if (!opens && depth === 0) end = at
    if (opens) depth++
    else if (sign !== COMMA) depth--
    return depth < 0
  })
  return end
}

/** What stands here of a text, up to its quote or to a sign that is cut in two. */
const SIGNS = /^(?:[^"\\]+|\\u.{4}|\\[^u])*/

const tooMuch = new Error('More values than anybody needs')

/** Reads JSON that came in pieces, and stops after each. Fails where it is none, or holds too much. */
function* read(pieces: Uint8Array[]): Generator<void, unknown> {
  const share = answering.getStore()
  const decoder = new TextDecoder()
  let coming = 0
  /** What was decoded and isn't read yet begins at `at`: a piece at least, unless it is the end. The whole is read as a list of one. */
  let json = '['
  let at = 0
  const fill = () => {
    // Whoever sent it has gone, and what it takes counts for nobody any more.
    if (share?.isOpen() === false) throw tooMuch
    while (json.length - at < PIECE && coming < pieces.length) {
      json = json.slice(at) + decoder.decode(pieces[coming++], { stream: true })
      if (coming === pieces.length) json += ']'
      at = 0
    }
  }
  const next = () => {
    do {
      fill()
      at += /^\s*/.exec(json.slice(at))![0].length
    } while (at === json.length && coming < pieces.length)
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

  /** What stands between two brackets: `toParts` takes some of it apart, and `part` reads one that is long. */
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

/** What is left of so many characters after a value was written; less than nothing where it is longer. */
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

/** Writes what could be read from JSON, piece by piece, and each value as `form` has it. */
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
  /** Short ones that follow each other are written together. */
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

/** What takes no longer to read at once than to look for its pieces: as much as strangers may send. */
const SHORT = 64 * 1024

/** What came in pieces says as JSON, read while others are served; undefined for what is none. Fails where it holds too much. */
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

/** What others answered; undefined for what is no JSON, or has values without end. */
export const readJson = (text: string): unknown => (holdsMore(text) ? undefined : parsed(text))
