import { parseJson } from './json'
import { newLineSplitter } from './lines'

/** Ends the streams of most APIs; some leave it out. */
export const DONE = '[DONE]'

/**
 * Finds the JSON records of a response that arrives in pieces: each record of a stream, on one line or several, or the whole
 * response if it isn't streamed. Skips everything else, such as keep-alive comments.
 */
export const newRecordParser = (read: (json: string) => unknown = parseJson) => {
  const lines = newLineSplitter()
  /** The lines of an unfinished record. */
  let unfinished: string[] = []
  let length = 0
  let isPlainJson = false

  const finishRecord = () => {
    const record = unfinished.length ? read(unfinished.join('\n')) : undefined
    unfinished = []
    length = 0
    return record
  }
  const parseLine = (line: string): unknown => {
    const text = line.trim()
    const data = text.startsWith('data:') ? text.slice(5).trim() : null
    if (data === DONE) return DONE
    const isContinued = isPlainJson && unfinished.length > 0
    isPlainJson = data === null && (isContinued || /^[[{]/.test(text))
    if (data === null && !isPlainJson) return text ? undefined : finishRecord()
    const record = isContinued ? undefined : read(data ?? text)
    if (record !== undefined) {
      unfinished = []
      length = 0
    } else {
      unfinished.push(data ?? text)
      length += line.length
    }
    return record
  }
  return {
    /** Returns the records that this piece completes, and `DONE`. Records can be any JSON. */
    add: (piece: string) => lines.add(piece).map(parseLine).filter(Boolean),
    /** Call it at the end of the response: returns the last record. `waiting` then tells whether the response was cut off. */
    end() {
      const last = lines.add('\n').map(parseLine)
      const unfinishedLength = length
      const record = finishRecord()
      if (record === undefined) length = unfinishedLength
      return [...last, record].filter(Boolean)
    },
    /** The length of the unfinished record. */
    waiting: () => length + lines.waiting(),
  }
}
