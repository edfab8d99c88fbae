import { parseJson } from './json'
import { isRecord } from './record'

/** The most levels of nesting in which a message is searched. */
const MAX_DEPTH = 10

/** Finds the message in an API's error. Vendors send a sentence, nested objects, or a list of problems with their places. */
export const errorMessageOf = (body: unknown, depth = 0): string => {
  if (typeof body === 'string') return body
  if (depth > MAX_DEPTH) return ''
  const messageIn = (part: unknown) => errorMessageOf(part, depth + 1)
  if (Array.isArray(body)) return body.map(messageIn).filter(Boolean).join('; ')
  if (!isRecord(body)) return ''
  const { error, message, detail, msg, status_msg, base_resp, loc, choices } = body
  const place = Array.isArray(loc) ? loc.join('.') : ''
  return [place, messageIn(error ?? message ?? detail ?? msg ?? status_msg ?? base_resp ?? choices)]
    .filter(Boolean)
    .join(': ')
}

/** Finds the error message in the body of a response. A page of HTML has none that helps. */
export const bodyErrorMessage = (text: string, read: (json: string) => unknown = parseJson): string =>
  errorMessageOf(read(text) ?? (/^\s*</.test(text) ? '' : text))

/** Seconds that an API asks to wait before a retry, or 0. `retryAfter` is the header of that name: seconds or a date. */
export const retryAfterSeconds = (complaint: string, retryAfter = ''): number => {
  const headerSeconds = Number(retryAfter) || (Date.parse(retryAfter) - Date.now()) / 1000
  if (headerSeconds > 0) return Math.ceil(headerSeconds)
  const [, minutes, seconds, unit] =
    complaint.match(/(?:try again|retry) (?:in|after) (?:(\d+)m)?([\d.]+) ?(ms|s|min)/i) ?? []
  const unitSeconds = unit === 'ms' ? 0.001 : unit === 'min' ? 60 : 1
  return Math.ceil((Number(minutes) || 0) * 60 + (Number(seconds) || 0) * unitSeconds)
}
