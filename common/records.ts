import { parsed } from './json'
import { newLines } from './lines'

/** Ends each stream of an API. */
export const DONE = '[DONE]'

/**
 * Finds the JSON records of a response that arrives in pieces: each record of a stream, on one line or several, or the whole
 * response if it isn't streamed. Skips everything else, such as keep-alive comments.
 */
export const newRecords = (read: (json: string) => unknown = parsed) => {
  const lines = newLines()
  /** The lines of an unfinished record. */
  let begun: string[] = []
  let length = 0
  let isWhole = false

  const join = () => {
    const record = begun.length ? read(begun.join('\n')) : undefined
    begun = []
    length = 0
    return record
  }
  const take = (line: string): unknown => {
    const text = line.trim()
    const data = text.startsWith('data:') ? text.slice(5).trim() : null
    if (data === DONE) return DONE
    const goesOn = isWhole && begun.length > 0
    isWhole = data === null && (goesOn || /^[[{]/.test(text))
    if (data === null && !isWhole) return text ? undefined : join()
    const record = goesOn ? undefined : read(data ?? text)
    if (record !== undefined) {
      begun = []
      length = 0
    } else {
      begun.push(data ?? text)
      length += line.length
    }
    return record
  }
  return {
    /** Returns the records that this piece completes, and `DONE`. Records can be any JSON. */
    add: (piece: string) => lines.add(piece).map(take).filter(Boolean),
    /** Call it at the end of the response: returns the last record. `waiting` then tells whether the response was cut off. */
    end() {
      const last = lines.add('\n').map(take)
      const left = length
      const record = join()
      if (record === undefined) length = left
      return [...last, record].filter(Boolean)
    },
    /** The length of the unfinished record. */
    waiting: () => length + lines.waiting(),
  }
}
