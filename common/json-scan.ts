/** Counts the nesting and the values of a JSON text that may arrive in pieces. Strings are skipped. */
export const newJsonScan = () => {
  let isQuoted = false
  let isEscaped = false
  const scan = {
    /** The number of open brackets; `deepest` is its maximum. */
    depth: 0,
    deepest: 0,
    values: 0,
    add(piece: string) {
      for (let at = 0; at < piece.length; at++) {
        const char = piece[at]
        if (isEscaped) isEscaped = false
        else if (isQuoted) {
          isEscaped = char === '\\'
          isQuoted = char !== '"'
        } else if (char === '"') isQuoted = true
        else if (char === '{' || char === '[') {
          scan.values++
          scan.deepest = Math.max(scan.deepest, ++scan.depth)
        } else if (char === '}' || char === ']') scan.depth--
        else if (char === ',') scan.values++
      }
    },
  }
  return scan
}
