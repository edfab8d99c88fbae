/** A text with every `{name}` filled in. */
export const filled = (text: string, values?: Record<string, unknown>): string => {
  let all = text
  for (const name in values) all = all.replaceAll(`{${name}}`, () => String(values[name]))
  return all
}

/** The beginning of a text. No emoji is cut in two: not every program takes half of one. */
export const beginning = (text: string, length: number) => text.slice(0, length).replace(/\p{Surrogate}$/u, '')

const writtenOut = (sign: string) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`

/**
 * A text that somebody decides about, with the signs written out that would show it otherwise than it is: they turn its order
 * around, or are nowhere to be seen.
 */
export const undisguised = (text: string) =>
  text.replace(
    /[\0-\x08\x0b\x0c\x0e-\x1f\x7f-\x9f\u061c\u200b\u200e\u200f\u2028-\u202e\u2060-\u206f\ufeff]|\r(?!\n)/g,
    writtenOut,
  )

/** The same on one line. */
export const undisguisedLine = (text: string) => undisguised(text).replace(/[\t\r\n]/g, writtenOut)
