import { parsed } from './json'
import { newLines } from './lines'

/** What stands at the end of a stream. */
export const DONE = '[DONE]'

/**
 * Finds the records of an answer that comes in pieces: those of a stream, each on one line or on several, or the answer itself
 * where it comes whole. What else is in a stream, such as signs of life, is passed over.
 */
export const newRecords = (read: (json: string) => unknown = parsed) => {
  const lines = newLines()
  /** The lines of a record that has no end yet. */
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
    /** The records that end in this piece, `DONE` among them. Strangers may have written anything there. */
    add: (piece: string) => lines.add(piece).map(take).filter(Boolean),
    /** The last one, when nothing more comes. What then still waits was cut. */
    end() {
      const last = lines.add('\n').map(take)
      const left = length
      const record = join()
      if (record === undefined) length = left
      return [...last, record].filter(Boolean)
    },
    /** Characters of a record that has no end yet. */
    waiting: () => length + lines.waiting(),
  }
}
