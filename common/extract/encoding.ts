/** The characters of Windows-1252 from 0x80 to 0x9f. Some versions of Node decode them as control characters. */
const SIGNS = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ'

export const decode = (bytes: Uint8Array, encoding: string, fatal = false) => {
  const decoder = new TextDecoder(encoding, { fatal })
  const text = decoder.decode(bytes)
  if (decoder.encoding !== 'windows-1252') return text
  return text.replace(/[\x80-\x9f]/g, char => SIGNS[char.charCodeAt(0) - 0x80])
}

/** Recognises UTF-16 without a byte order mark: every other byte is zero. */
const utf16Encoding = (bytes: Uint8Array) => {
  const sample = bytes.subarray(0, 1000)
  const zeros = [0, 0]
  sample.forEach((byte, index) => {
    if (!byte) zeros[index % 2]++
  })
  if (zeros[1] > sample.length / 4 && !zeros[0]) return 'utf-16le'
  if (zeros[0] > sample.length / 4 && !zeros[1]) return 'utf-16be'
}

const declaredEncoding = (bytes: Uint8Array) =>
  decode(bytes.subarray(0, 1024), 'latin1').match(
    /<(?:\?xml|meta)\b[^>]*?(?:encoding|charset)\s*=\s*["']?([\w-]+)/i,
  )?.[1]

/** Whether a text is UTF-8: one with a few broken bytes is, but in another encoding hardly any accented letter decodes. */
const isMostlyWhole = (text: string) => {
  let balance = 0
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at)
    if (code > 127) balance += code === 0xfffd ? -1 : 1
  }
  return balance >= 0
}

/** Lists of a letter's accents, which source code has to remove them. In Cyrillic, they would be letters such as "абвг" and "клий". */
const ACCENT_LISTS = /[à-ä]{3,}|[è-ë]{3,}|[ì-ï]{3,}|[ò-ö]{3,}|[ù-ü]{3,}/gi

/**
 * Guesses the encoding of old programs from the letters above ASCII. One or two beside plain letters are accents, as in "ação":
 * Western European. Others are whole words, Chinese or Cyrillic, also in a glossary that is mostly English.
 */
const oldEncoding = (bytes: Uint8Array) => {
  const start = bytes.subarray(0, 100_000)
  const text = decode(start, 'latin1').replace(ACCENT_LISTS, '')
  // Among plain letters, source code may list other accented ones, as in "áéíóú", but hardly ever more than 80.
  let balance = -Math.min(80, (text.match(/[a-z]/gi)?.length ?? 0) / 5)
  for (const run of new Set(text.match(/[a-z]?[^\0-\x7f]+[a-z]?/gi))) {
    // Signs such as “, £ and º say nothing about the letters around them, and a single letter may be a word anywhere.
    const letters = run.match(/[À-ÿ]/g)?.length ?? 0
    if (letters < 3 && /[a-z]/i.test(run)) balance -= letters
    else if (letters > 1) balance += run.length
  }
  if (balance <= 0) return 'windows-1252'
  // Small Cyrillic letters are the highest bytes, and common Chinese characters begin with lower ones.
  const high = start.filter(byte => byte > 127)
  if (high.filter(byte => byte >= 0xe0).length > high.length / 2) return 'windows-1251'
  // A broken character doesn't make a Chinese text Cyrillic, but Cyrillic capitals make many.
  const broken = decode(start, 'gb18030').match(/\ufffd/g)?.length ?? 0
  return broken < high.length / 50 ? 'gb18030' : 'windows-1251'
}

/** Decodes a text by its byte order mark, else as UTF-8, else as the file declares, else by a guess. */
export const decodeText = (bytes: Uint8Array, declared = declaredEncoding(bytes)): string => {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return decode(bytes, 'utf-16le')
  if (bytes[0] === 0xfe && bytes[1] === 0xff) return decode(bytes, 'utf-16be')
  const wide = utf16Encoding(bytes)
  if (wide) return decode(bytes, wide)
  const text = decode(bytes, 'utf-8')
  if (isMostlyWhole(text)) return text
  const guess = oldEncoding(bytes)
  try {
    return decode(bytes, declared ?? guess, true)
  } catch {
    // The declared encoding is wrong or unknown.
  }
  return decode(bytes, guess)
}

/** Whether a decoded text is really a binary file: it has control characters that no text contains. */
export const isBinary = (text: string) => {
  const start = text.slice(0, 4000)
  return (
    start.includes('\0') || (start.match(/[\x01-\x08\x0e-\x1a\x1c-\x1f\x7f-\x9f]/g)?.length ?? 0) > start.length / 100
  )
}
