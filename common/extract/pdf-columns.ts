import { countWords } from '../text'
import { cellsOf, type Piece, rowsOf } from './pdf-lines'

/** A page with more pieces is a drawing, and isn't split into columns. */
const MAX_PIECES = 20_000

/** The quantile of the values at `share`, from 0 to 1. */
const quantile = (share: number, values: number[]) =>
  [...values].sort((a, b) => a - b)[Math.floor(values.length * share)]

/** Whether a column is running text: its lines are full and have several words, unlike most cells of a table. */
const isProse = (side: Piece[]) => {
  const widths = side.map(({ width }) => width)
  const words = side.map(({ text }) => countWords(text))
  return side.length >= 4 && quantile(0.5, widths) > 0.75 * quantile(0.9, widths) && quantile(0.5, words) >= 4
}

/** Whether two columns are independent: unlike the rows of a table, their lines aren't level with each other. */
const isIndependent = (left: Piece[], right: Piece[]) => {
  const [few, many] = left.length < right.length ? [left, right] : [right, left]
  const level = few.filter(({ y }) => many.some(other => Math.abs(other.y - y) < 0.7)).length
  const numbers = few.filter(({ text }) => /^[^\p{L}]*$/u.test(text)).length
  return few.length >= 4 && level < few.length / 3 && numbers < few.length / 3
}

/** Whether the file has one column after the other, or long parts of them. Tables are stored row by row. */
const areInTurn = (left: Piece[], right: Piece[]) => {
  const isRight = new Set(right)
  const cells = [...left, ...right].sort((a, b) => a.at - b.at)
  const changes = cells.filter((cell, at) => at && isRight.has(cell) !== isRight.has(cells[at - 1])).length
  return changes <= Math.max(3, cells.length / 5)
}

const STEPS = 200
const MARGIN = 30

/** The middle of the gutter between two columns: of the strips that the fewest cells cross, the widest. */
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
  if (least > cells.length * 0.3) return null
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

/** The position at which most of the cells begin. */
const edgeOf = (cells: Piece[]) => {
  const counts = new Map<number, number>()
  for (const { x } of cells) counts.set(Math.round(x / 3), (counts.get(Math.round(x / 3)) ?? 0) + 1)
  return 3 * ([...counts].sort((a, b) => b[1] - a[1])[0]?.[0] ?? 0)
}

/** The top and bottom of a band's columns. Titles above and tables below don't belong to them, and begin elsewhere. */
const columnBounds = (cells: Piece[], middle: number) => {
  const edges = [edgeOf(cells.filter(({ x }) => x < middle)), edgeOf(cells.filter(({ x }) => x >= middle))]
  const isOwn = (group: Piece[]) => {
    const [left, right] = [group.filter(({ x }) => x < middle), group.filter(({ x }) => x >= middle)]
    const [side, edge] = right.length ? [right, edges[1]] : [left, edges[0]]
    const atEdge = side.filter(({ x, height }) => Math.abs(x - edge) < height)
    // The lines of a list or a quotation are indented.
    return atEdge.length >= side.length / 2 || [left, right].every(part => !part.length || isProse(part))
  }
  const groups: Piece[][] = []
  for (const cell of cells) {
    const last = groups.at(-1)?.at(-1)
    if (last && last.y - cell.y < 1.7 * Math.max(last.height, cell.height)) groups.at(-1)!.push(cell)
    else groups.push([cell])
  }
  const own = groups.filter(isOwn).flat()
  const [first, last] = [own[0], own.at(-1)]
  // The cells of a row aren't quite level if one is a footnote beside the other column's last line.
  return first && last
    ? { top: first.y + 0.8 * first.height, bottom: last.y - 0.8 * last.height }
    : { top: 0, bottom: 0 }
}

/** Splits a page into parts in reading order: a title over two columns, the left column, the right one. */
export const columnsOf = (pieces: Piece[], depth = 0): Piece[][] => {
  const cells = depth < 4 && pieces.length < MAX_PIECES ? rowsOf(pieces).flatMap(row => cellsOf(row)) : []
  const middle = cells.length < 8 ? null : gutterOf(cells)
  if (middle === null) return [pieces]

  // Lines that cross the gutter split the page into bands, each with columns of its own.
  const borders = cells.filter(({ x, width }) => x < middle && x + width > middle).map(({ y }) => y)
  const bands = Array.from({ length: 2 * borders.length + 1 }, (): Band => ({ cells: [], pieces: [] }))
  const bandOf = ({ y }: Piece) => {
    const below = borders.findIndex(border => border <= y + 2)
    return bands[below < 0 ? 2 * borders.length : 2 * below + (borders[below] >= y - 2 ? 1 : 0)]
  }
  for (const cell of cells) bandOf(cell).cells.push(cell)
  for (const piece of pieces) bandOf(piece).pieces.push(piece)

  // Below a few lines of text, a table may look like columns.
  const isClear = borders.length <= cells.length * 0.2
  const out: Piece[][] = [[]]
  for (const band of bands) {
    const { top, bottom } = columnBounds(band.cells, middle)
    const within = ({ y }: Piece) => y <= top && y >= bottom
    const isLeft = (piece: Piece) => piece.x < middle && within(piece)
    const isRight = (piece: Piece) => piece.x >= middle && within(piece)
    const [left, right] = [band.cells.filter(isLeft), band.cells.filter(isRight)]
    const inTurn = areInTurn(left, right)
    const areText = inTurn && isProse(left) && isProse(right)
    if (areText || ((isClear || inTurn) && isIndependent(left, right))) {
      out.at(-1)!.push(...band.pieces.filter(({ y }) => y > top))
      out.push(...[isLeft, isRight].flatMap(side => columnsOf(band.pieces.filter(side), depth + 1)))
      out.push(band.pieces.filter(({ y }) => y < bottom))
    } else out.at(-1)!.push(...band.pieces)
  }
  return out
}
