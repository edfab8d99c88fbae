/** Replaces each `{name}` in a text by its value. */
export const fillPlaces = (text: string, values?: Record<string, unknown>): string =>
  values
    ? text.replace(/\{([^{}]+)\}/g, (place, name) => (Object.hasOwn(values, name) ? String(values[name]) : place))
    : text

/**
 * The first `length` characters of a text, without half an emoji at the end, which some programs refuse, and without half a number:
 * 1.234 is not 1.234.567, and in Russian texts, 1 234 is not 1 234 567.
 */
export const beginning = (text: string, length: number) => {
  const start = text.slice(0, length).replace(/\p{Surrogate}$/u, '')
  const isInNumber = /^(?:[.,]?\d|\p{Zs}\d{3})/u.test(text.slice(length, length + 4))
  // In a long row of numbers, the last few go, beginning with a whole one. The space stands for the beginning of a short text.
  const half = isInNumber && ` ${start}`.slice(-30).match(/(?<=\D)\d[\d.,\p{Zs}]*$/u)
  return half ? start.slice(0, -half[0].length) : start
}

/** Counts words. Chinese has no blanks between them: two characters are about a word. */
export const countWords = (text: string) => text.match(/\p{Script=Han}{1,2}|[^\s\p{Script=Han}]+/gu)?.length ?? 0

/** Removes the middle of a text that is too long, since its beginning and its end say most. `mark` takes the middle's place. */
export const cutMiddle = (text: string, maxChars: number, mark: string) => {
  if (text.length <= maxChars) return text
  const end = text.slice(-maxChars / 2).replace(/^\p{Surrogate}/u, '')
  return `${beginning(text, maxChars / 2)}\n${mark}\n${end}`
}

const escapeOf = (char: string) => {
  const code = char.codePointAt(0)!.toString(16).padStart(4, '0')
  return code.length > 4 ? `\\u{${code}}` : `\\u${code}`
}

/** Invisible characters that are harmless in their place: parts of emojis, and joiners between letters of some scripts. */
const HARMLESS = /(?<=\p{Emoji})\ufe0f|(?<=[^\0-\x7f\u200c\u200d])[\u200c\u200d]/u
const HIDDEN = new RegExp(
  `[\\0-\\x08\\x0b\\x0c\\x0e-\\x1f\\x7f-\\x9f\\u2028\\u2029]|\\r(?!\\n)|(?!${HARMLESS.source})\\p{Default_Ignorable_Code_Point}`,
  'gu',
)

/**
 * Makes invisible characters, and those that reverse the order of a text, visible as escapes. Otherwise they could hide from a
 * person what they approve, or pass whole sentences to a model unseen.
 */
export const revealHidden = (text: string) => text.replace(HIDDEN, escapeOf)

/** As `revealHidden`, and also shortens large gaps, below or beside which the rest of a text would be overlooked. */
export const revealAll = (text: string) =>
  revealHidden(text)
    // An empty Braille pattern, which looks like a space.
    .replaceAll('\u2800', ' ')
    .replace(/\n(?:[^\S\n]*\n){3,}/g, '\n⋮\n')
    .replace(/[^\S\n]{40,}/g, ' ⋯ ')

/** As `revealHidden`, for a text that has to stay on one line. */
export const revealHiddenInLine = (text: string) => revealHidden(text).replace(/[\t\r\n]/g, escapeOf)

/** A URL as the browser will request it: a host with letters that only look like those of a known name is shown in Punycode. */
export const shownAddress = (address: string) => {
  try {
    return decodeURI(new URL(address).href)
  } catch {
    return address
  }
}

/**
 * Begins a pattern for bold text in Markdown. It excludes stars that belong to the value before them, as in 10**6 or 0.45** (an
 * estimate that is significant). A whole number in bold may follow a word without a space, as Chinese texts have it: GDP**5.2%**.
 */
export const NOT_OF_VALUE =
  /(?<![\w)]\*{0,2}(?=\*{2,3}(?:[\d\s.,;:)]|[-−]\d))(?!\*{2,3}[-−]?\d[\d.,%\u4e00-\u9fff-]*\*{2,3}(?![-−]?\d)))/.source
