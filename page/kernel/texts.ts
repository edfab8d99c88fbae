/** Attributes whose text people read. */
const READ = /^(title|placeholder|aria-label|alt|label)$/i

const escaped = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;')

/**
 * Walks the fixed strings of a template and hands each text that people read to `change`: a piece of text between two
 * tags or values, or a whole tooltip, placeholder or label. Line breaks inside a text count as one space.
 */
export const mapTexts = (strings: readonly string[], change: (text: string) => string | undefined): string[] => {
  let inTag = false
  let silent = ''
  let quote = ''
  const swap = (text: string) => {
    const key = text.trim().replace(/\s+/g, ' ')
    const other = key && change(key)
    return other
      ? text.slice(0, text.length - text.trimStart().length) + escaped(other) + text.slice(text.trimEnd().length)
      : text
  }
  return strings.map((string, index) => {
    let out = ''
    let at = 0
    if (quote) {
      // The rest of an attribute that holds a value.
      const end = string.indexOf(quote)
      if (end < 0) return string
      out = string.slice(0, end + 1)
      at = end + 1
      quote = ''
    }
    while (at < string.length) {
      if (!inTag) {
        const end = string.indexOf('<', at)
        const text = string.slice(at, end < 0 ? undefined : end)
        out += silent ? text : swap(text)
        if (end < 0) break
        if (string.startsWith('<!--', end)) {
          const close = string.indexOf('-->', end)
          at = close < 0 ? string.length : close + 3
          out += string.slice(end, at)
          continue
        }
        const name =
          string
            .slice(end)
            .match(/^<\/?([\w-]+)/)?.[1]
            .toLowerCase() ?? ''
        if (silent && string[end + 1] === '/' && name === silent) silent = ''
        else if (/^(style|script|code|pre)$/.test(name) && string[end + 1] !== '/') silent = name
        out += string[end]
        at = end + 1
        inTag = true
        continue
      }
      const next = string.slice(at).match(/^[^"'>]*?(?:([\w@.?-]+)=(["'])|>)/)
      if (!next) {
        out += string.slice(at)
        break
      }
      out += next[0]
      at += next[0].length
      if (!next[2]) {
        inTag = false
        continue
      }
      const end = string.indexOf(next[2], at)
      if (end < 0) {
        // A value stands in this attribute, so its text is no text as a whole.
        if (index < strings.length - 1) quote = next[2]
        out += string.slice(at)
        break
      }
      out += (READ.test(next[1]) ? swap(string.slice(at, end)) : string.slice(at, end)) + next[2]
      at = end + 1
    }
    return out
  })
}
