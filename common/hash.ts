import { isRecord } from './record'
import { sha256 } from './sha256'

/** Whether stored records leave a value out: for them, a null field equals a missing one. */
export const isAbsent = (value: unknown) => value == null || typeof value === 'function'

const sortFields = (_: string, value: unknown) =>
  isRecord(value)
    ? Object.fromEntries(
        Object.entries(value)
          .filter(([, part]) => !isAbsent(part))
          .sort(([a], [b]) => (a < b ? -1 : 1)),
      )
    : value

/** A 53-bit hash of a value, for noticing later that it has changed. Null fields and the order of fields don't count. */
export const hashOf = (value: unknown): string => {
  if (isAbsent(value)) return ''
  const text = JSON.stringify(value, sortFields)
  let a = 0xdeadbeef
  let b = 0x41c6ce57
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at)
    a = Math.imul(a ^ code, 2654435761)
    b = Math.imul(b ^ code, 1597334677)
  }
  a = Math.imul(a ^ (a >>> 16), 2246822507) ^ Math.imul(b ^ (b >>> 13), 3266489909)
  b = Math.imul(b ^ (b >>> 16), 2246822507) ^ Math.imul(a ^ (a >>> 13), 3266489909)
  return (4294967296 * (2097151 & b) + (a >>> 0)).toString(36)
}

/** A SHA-256 of a value, for what strangers write: they could find another value with the same `hashOf` in a minute. */
export const secureHashOf = (value: unknown): string => sha256(JSON.stringify(value, sortFields))
