/** Counts the nesting and the values of a JSON text that may arrive in pieces. Strings are skipped. */
export const newScan = () => {
  let isQuoted = false
  let isEscaped = false
  const scan = {
    /** The number of open brackets; `deepest` is its maximum. */
    depth: 0,
    deepest: 0,
    values: 0,
    add(piece: string) {
      for (let at = 0; at < piece.length; at++) {
        const sign = piece[at]
        if (isEscaped) isEscaped = false
        else if (isQuoted) {
          isEscaped = sign === '\\'
          isQuoted = sign !== '"'
        } else if (sign === '"') isQuoted = true
        else if (sign === '{' || sign === '[') {
          scan.values++
          scan.deepest = Math.max(scan.deepest, ++scan.depth)
        } else if (sign === '}' || sign === ']') scan.depth--
        else if (sign === ',') scan.values++
      }
    },
  }
  return scan
}
