import { cellsOf, type Piece, rowsOf } from './pdf-lines'

/** Pages with more pieces are drawings. */
const MAX_PIECES = 20_000

/** The value that this part of all others stays below. */
const upTo = (part: number, values: number[]) => [...values].sort((a, b) => a - b)[Math.floor(values.length * part)]

/** Running text fills its lines, with several words in each; a table's cells don't. */
const isProse = (side: Piece[]) => {
  const widths = side.map(({ width }) => width)
  const words = side.map(({ text }) => text.split(/\s+/).length)
  return side.length >= 4 && upTo(0.5, widths) > 0.75 * upTo(0.9, widths) && upTo(0.5, words) >= 4
}

/** Text that runs on beside other text, and not row by row: its lines stand where they like. */
const isApart = (left: Piece[], right: Piece[]) => {
  const [few, many] = left.length < right.length ? [left, right] : [right, left]
  const level = few.filter(({ y }) => many.some(other => Math.abs(other.y - y) < 0.7)).length
  const numbers = few.filter(({ text }) => /^[^\p{L}]*$/u.test(text)).length
  return few.length >= 4 && level < few.length / 3 && numbers < few.length / 3
}

const STEPS = 200
const MARGIN = 30

/** The middle of the widest strip that the fewest cells cross, if there is one between the page's sides. */
const gutterOf = (cells: Piece[]): number | null => {
  const left = Math.min(...cells.map(({ x }) => x))
  const step = (Math.max(...cells.map(({ x, width }) => x + width)) - left) / STEPS
  if (!(step > 0)) return null
  const crossed = new Array<number>(STEPS).fill(0)
  for (const { x, width } of cells) {
    const last = Math.min(STEPS - 1, Math.ceil((x + width - left) / step) - 1)
    for (let at = Math.max(0, Math.floor((x - left) / step)); at <= last; at++) crossed[at]++
  }
  const least = Math.min(...crossed.slice(MARGIN, -MARGIN))
  if (least > cells.length * 0.2) return null
  let widest = 0
  let middle = 0
  for (let at = MARGIN, from = at; at < STEPS - MARGIN; at++) {
    if (crossed[at] > least) from = at + 1
    else if (at + 1 - from > widest) {
      widest = at + 1 - from
      middle = left + ((at + 1 + from) / 2) * step
    }
  }
  return middle
}

interface Band {
  cells: Piece[]
  pieces: Piece[]
}

/** The place at which most of the cells begin. */
const edgeOf = (cells: Piece[]) => {
  const counts = new Map<number, number>()
  for (const { x } of cells) counts.set(Math.round(x / 3), (counts.get(Math.round(x / 3)) ?? 0) + 1)
  return 3 * ([...counts].sort((a, b) => b[1] - a[1])[0]?.[0] ?? 0)
}

/**
 * From where to where the columns of a band reach. Titles above them and tables below them stand apart, and keep to
 * other edges.
 */
const reachOf = (cells: Piece[], middle: number) => {
  const edges = [edgeOf(cells.filter(({ x }) => x < middle)), edgeOf(cells.filter(({ x }) => x >= middle))]
  const isOwn = (group: Piece[]) => {
    const right = group.filter(({ x }) => x >= middle)
    const [side, edge] = right.length ? [right, edges[1]] : [group, edges[0]]
    return side.filter(({ x, height }) => Math.abs(x - edge) < height).length >= side.length / 2
  }
  const groups: Piece[][] = []
  for (const cell of cells) {
    const last = groups.at(-1)?.at(-1)
    if (last && last.y - cell.y < 1.7 * Math.max(last.height, cell.height)) groups.at(-1)!.push(cell)
    else groups.push([cell])
  }
  const own = groups.filter(isOwn).flat()
  return { top: (own[0]?.y ?? 0) + 2, bottom: (own.at(-1)?.y ?? 0) - 2 }
}

/** Cuts text into the parts that are read one after another: a title over two columns, the left one, the right one. */
export const columnsOf = (pieces: Piece[], depth = 0): Piece[][] => {
  const all = depth < 4 && pieces.length < MAX_PIECES ? rowsOf(pieces).flatMap(cellsOf) : []
  const middle = all.length < 8 ? null : gutterOf(all)
  if (middle === null) return [pieces]

  // What crosses the gutter parts the page into bands, each with columns of its own.
  const borders = all.filter(({ x, width }) => x < middle && x + width > middle).map(({ y }) => y)
  const bands = Array.from({ length: 2 * borders.length + 1 }, (): Band => ({ cells: [], pieces: [] }))
  const bandOf = ({ y }: Piece) => {
    const below = borders.findIndex(border => border <= y + 2)
    return bands[below < 0 ? 2 * borders.length : 2 * below + (borders[below] >= y - 2 ? 1 : 0)]
  }
  for (const cell of all) bandOf(cell).cells.push(cell)
  for (const piece of pieces) bandOf(piece).pieces.push(piece)

  const out: Piece[][] = [[]]
  for (const band of bands) {
    const { top, bottom } = reachOf(band.cells, middle)
    const within = ({ y }: Piece) => y <= top && y >= bottom
    const isLeft = (piece: Piece) => piece.x < middle && within(piece)
    const isRight = (piece: Piece) => piece.x >= middle && within(piece)
    const [left, right] = [band.cells.filter(isLeft), band.cells.filter(isRight)]
    if ((isProse(left) && isProse(right)) || isApart(left, right)) {
      out.at(-1)!.push(...band.pieces.filter(({ y }) => y > top))
      out.push(...[isLeft, isRight].flatMap(side => columnsOf(band.pieces.filter(side), depth + 1)))
      out.push(band.pieces.filter(({ y }) => y < bottom))
    } else out.at(-1)!.push(...band.pieces)
  }
  return out
}
