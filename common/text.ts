/** A text with every `{name}` filled in. */
export const filled = (text: string, values?: Record<string, unknown>): string =>
  values
    ? text.replace(/\{([^{}]+)\}/g, (place, name) => (Object.hasOwn(values, name) ? String(values[name]) : place))
    : text

/** The beginning of a text. No emoji is cut in two: not every program takes half of one. */
export const beginning = (text: string, length: number) => text.slice(0, length).replace(/\p{Surrogate}$/u, '')

const writtenOut = (sign: string) => {
  const code = sign.codePointAt(0)!.toString(16).padStart(4, '0')
  return code.length > 4 ? `\\u{${code}}` : `\\u${code}`
}

/** The signs that nobody sees where they belong: an emoji's second part, and what joins or parts the letters of some scripts. */
const FITTING = /(?<=\p{Emoji})\ufe0f|(?<=[^\0-\x7f\u200c\u200d])[\u200c\u200d]/u
const DISGUISE = new RegExp(
  `[\\0-\\x08\\x0b\\x0c\\x0e-\\x1f\\x7f-\\x9f\\u2028\\u2029]|\\r(?!\\n)|(?!${FITTING.source})\\p{Default_Ignorable_Code_Point}`,
  'gu',
)

/**
 * A text that somebody decides about, with the signs written out that would show it otherwise than it is: they turn its order
 * around, or are nowhere to be seen. A model reads whole sentences in those.
 */
export const undisguised = (text: string) => text.replace(DISGUISE, writtenOut)

/** The same where a text may be long: what stands far below or beside an empty beginning would be overlooked. */
export const inSight = (text: string) =>
  undisguised(text)
    // Nobody tells this sign from a space.
    .replaceAll('\u2800', ' ')
    .replace(/\n(?:[^\S\n]*\n){3,}/g, '\n⋮\n')
    .replace(/[^\S\n]{40,}/g, ' ⋯ ')

/** The same on one line. */
export const undisguisedLine = (text: string) => undisguised(text).replace(/[\t\r\n]/g, writtenOut)

/** An address as it will be asked for: letters that only look like those of a known name show as what they are. */
export const shownAddress = (address: string) => {
  try {
    return decodeURI(new URL(address).href)
  } catch {
    return address
  }
}
