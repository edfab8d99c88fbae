import { parsed } from './json'
import { isRecord } from './record'

/** The most levels of nesting in which a message is searched. */
const DEEPEST = 10

/** Finds the message in an API's error. Vendors send a sentence, nested objects, or a list of problems with their places. */
export const wordsOf = (said: unknown, depth = 0): string => {
  if (typeof said === 'string') return said
  if (depth > DEEPEST) return ''
  const within = (part: unknown) => wordsOf(part, depth + 1)
  if (Array.isArray(said)) return said.map(within).filter(Boolean).join('; ')
  if (!isRecord(said)) return ''
  const { error, message, detail, msg, status_msg, base_resp, loc, choices } = said
  const place = Array.isArray(loc) ? loc.join('.') : ''
  return [place, within(error ?? message ?? detail ?? msg ?? status_msg ?? base_resp ?? choices)]
    .filter(Boolean)
    .join(': ')
}

/** Finds the error message in the body of a response. A page of HTML has none that helps. */
export const complaintIn = (text: string, read: (json: string) => unknown = parsed): string =>
  wordsOf(read(text) ?? (/^\s*</.test(text) ? '' : text))

/** Seconds that an API asks to wait before a retry, or 0. `after` is its Retry-After header: seconds or a date. */
export const waitIn = (complaint: string, after = ''): number => {
  const told = Number(after) || (Date.parse(after) - Date.now()) / 1000
  if (told > 0) return Math.ceil(told)
  const [, minutes, seconds, unit] =
    complaint.match(/(?:try again|retry) (?:in|after) (?:(\d+)m)?([\d.]+) ?(ms|s|min)/i) ?? []
  const length = unit === 'ms' ? 0.001 : unit === 'min' ? 60 : 1
  return Math.ceil((Number(minutes) || 0) * 60 + (Number(seconds) || 0) * length)
}
