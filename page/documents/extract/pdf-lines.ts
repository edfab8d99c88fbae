/** A piece of text on a page: where it begins on its baseline, how wide and how high it is. */
export interface Piece {
  text: string
  x: number
  y: number
  width: number
  height: number
}

export interface Line {
  text: string
  height: number
}

/** Pieces on one baseline, from left to right, with the place and height of the highest: small raised signs belong to it. */
interface Row {
  y: number
  height: number
  pieces: Piece[]
}

const rowsOf = (pieces: Piece[]): Row[] => {
  const rows: Row[] = []
  for (const piece of [...pieces].sort((a, b) => b.y - a.y)) {
    const { y, height } = piece
    const row = rows.at(-1)
    if (row && row.y - y <= Math.max(2, 0.45 * Math.max(row.height, height))) {
      row.pieces.push(piece)
      if (height > row.height) Object.assign(row, { y, height })
    } else rows.push({ y, height, pieces: [piece] })
  }
  for (const row of rows) row.pieces.sort((a, b) => a.x - b.x)
  return rows
}

/** A blank is a quarter of the height wide, letters that were placed one by one stand closer, columns further apart. */
const joined = ({ pieces, height }: Row): Piece => {
  const [first, ...rest] = pieces
  let text = first.text
  let end = first.x + first.width
  for (const piece of rest) {
    const gap = piece.x - end
    if (gap > 1.2 * height) text += '   '
    else if (gap > 0.13 * height && !/\s$/.test(text) && !/^\s/.test(piece.text)) text += ' '
    text += piece.text
    end = Math.max(end, piece.x + piece.width)
  }
  return { text: text.trim(), x: first.x, y: pieces[0].y, width: end - first.x, height }
}

/** The pieces of a row that stand apart, as table cells and columns do. */
const cells = (row: Row): Piece[] => {
  const groups: Piece[][] = []
  let end = Number.NEGATIVE_INFINITY
  for (const piece of row.pieces) {
    if (piece.x - end > 0.9 * row.height) groups.push([])
    groups.at(-1)!.push(piece)
    end = Math.max(end, piece.x + piece.width)
  }
  return groups.map(pieces => joined({ ...row, pieces }))
}

const median = (values: number[]) => [...values].sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0

/** Running text fills its column and has several words a line; a table's cells don't. */
const isProse = (side: Piece[]) => {
  const left = Math.min(...side.map(({ x }) => x))
  const width = Math.max(...side.map(piece => piece.x + piece.width)) - left
  return (
    side.length >= 4 &&
    median(side.map(piece => piece.width)) > 0.6 * width &&
    median(side.map(({ text }) => text.split(/\s+/).length)) >= 3
  )
}

interface Gutter {
  from: number
  to: number
}

/** The strip that the fewest lines cross, with text on both of its sides. */
const gutterOf = (all: Piece[]): Gutter | null => {
  const left = Math.min(...all.map(({ x }) => x))
  const right = Math.max(...all.map(piece => piece.x + piece.width))
  const steps = 200
  const step = (right - left) / steps
  if (!(step > 0)) return null
  const crossed = new Array<number>(steps).fill(0)
  for (const { x, width } of all) {
    const last = Math.min(steps - 1, Math.ceil((x + width - left) / step) - 1)
    for (let at = Math.max(0, Math.floor((x - left) / step)); at <= last; at++) crossed[at]++
  }
  const inner = crossed.slice(steps * 0.15, steps * 0.85)
  const least = Math.min(...inner)
  if (least > all.length * 0.2) return null
  let best: Gutter | null = null
  let from = -1
  inner.push(Number.POSITIVE_INFINITY)
  inner.forEach((count, at) => {
    if (count === least && from < 0) from = at
    if (count === least || from < 0) return
    if (!best || at - from > (best.to - best.from) / step) {
      best = { from: left + (from + steps * 0.15) * step, to: left + (at + steps * 0.15) * step }
    }
    from = -1
  })
  return best
}

/** Cuts text into the parts that are read one after another: a title over two columns, the left one, the right one. */
const parts = (pieces: Piece[], depth = 0): Piece[][] => {
  const all = rowsOf(pieces).flatMap(cells)
  const gutter = depth < 4 && all.length >= 8 ? gutterOf(all) : null
  if (!gutter) return [pieces]
  const middle = (gutter.from + gutter.to) / 2
  const crosses = (piece: Piece) => piece.x < middle && piece.x + piece.width > middle
  const borders = all.filter(crosses).map(({ y }) => y)

  // What crosses the gutter parts the page into bands, each with columns of its own.
  const bands = [Number.POSITIVE_INFINITY, ...borders, Number.NEGATIVE_INFINITY]
  const out: Piece[][] = []
  let plain: Piece[] = []
  for (let at = 1; at < bands.length; at++) {
    const within = (piece: Piece) => piece.y < bands[at - 1] - 2 && piece.y > bands[at] + 2
    const band = all.filter(within)
    const left = band.filter(piece => piece.x < middle)
    const right = band.filter(piece => piece.x >= middle)
    const own = pieces.filter(within)
    if (isProse(left) && isProse(right)) {
      if (plain.length) out.push(plain)
      plain = []
      out.push(
        ...parts(
          own.filter(piece => piece.x < middle),
          depth + 1,
        ),
      )
      out.push(
        ...parts(
          own.filter(piece => piece.x >= middle),
          depth + 1,
        ),
      )
    } else plain.push(...own)
    plain.push(...pieces.filter(piece => Math.abs(piece.y - bands[at]) <= 2))
  }
  if (plain.length) out.push(plain)
  return out
}

/** A page's text in the order in which people read it. */
export const linesOf = (pieces: Piece[]): Line[] =>
  parts(pieces)
    .flatMap(part => rowsOf(part).map(joined))
    .filter(({ text }) => text)
