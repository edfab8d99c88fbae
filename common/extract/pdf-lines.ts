import { superscript } from './document'

/** A piece of text on a page: `x` and `y` are where its baseline begins. */
export interface Piece {
  /** Its position in the order of the file. */
  at: number
  text: string
  x: number
  y: number
  width: number
  height: number
  /** Whether a line of the file ends here, so that what stands to the right is another column. */
  ends: boolean
}

/** Pieces on one baseline, from left to right. `y` and `height` are those of the tallest: superscripts belong to the row. */
export interface Row {
  y: number
  height: number
  pieces: Piece[]
}

/** The most height of a raised mark, such as an exponent, as a share of its text's. Browsers print them at 0.83. */
const RAISED_HEIGHT = 0.85

/** Whether the marks of a row are raised beside a text of the row below. Small print in another column isn't. */
export const areRaised = (marks: Row, { pieces, y }: Row) =>
  pieces.some(
    text =>
      marks.height < RAISED_HEIGHT * text.height &&
      marks.y - y <= 0.5 * text.height &&
      marks.pieces.some(({ x, width }) => Math.max(x - text.x - text.width, text.x - x - width) < 0.3 * text.height),
  )

export const rowsOf = (pieces: Piece[]): Row[] => {
  const rows: Row[] = []
  for (const piece of [...pieces].sort((a, b) => b.y - a.y)) {
    const { y, height } = piece
    const row = rows.at(-1)
    if (row && row.y - y <= Math.max(2, 0.45 * Math.max(row.height, height))) {
      row.pieces.push(piece)
      if (height > row.height) Object.assign(row, { y, height })
    } else rows.push({ y, height, pieces: [piece] })
  }
  return rows.filter((row, at) => {
    const below = rows[at + 1]
    const joins = below && areRaised(row, below)
    if (joins) below.pieces.push(...row.pieces)
    else row.pieces.sort((a, b) => a.x - b.x)
    return !joins
  })
}

/**
 * Splits a row into cells where the gap is clearly wider than the row's blanks, which are all wide in justified text. Letters
 * that were placed one by one have no blank between them.
 */
export const cellsOf = ({ pieces, y, height }: Row): Piece[] => {
  const cells: Piece[] = []
  const gaps = pieces.map((piece, at) => (at ? piece.x - pieces[at - 1].x - pieces[at - 1].width : 0) / height)
  const blank = Math.min(...gaps.filter(gap => gap > 0.13))
  pieces.forEach((piece, at) => {
    const gap = gaps[at]
    const cell = cells.at(-1)
    const apart = gap > 2.5 || (gap > 0.9 && gap > 1.5 * blank) || (gap > 0.6 && pieces[at - 1]?.ends)
    if (!cell || apart) cells.push({ ...piece })
    else {
      const isRaised = gap <= 0.13 && piece.height < RAISED_HEIGHT * height && piece.y > y + 0.15 * height
      cell.text += gap > 0.13 && !/\s$/.test(cell.text) && !/^\s/.test(piece.text) ? ' ' : ''
      cell.text += isRaised ? superscript(piece.text) : piece.text
      cell.width = Math.max(cell.width, piece.x + piece.width - cell.x)
      cell.height = Math.max(cell.height, piece.height)
    }
  })
  return cells
}

/** A row as one line of text, with wide gaps between its cells. */
export const lineOf = (row: Row) =>
  cellsOf(row)
    .map(({ text }) => text.trim())
    .join('   ')

/** For each cell, the column of `head` that it stands in; null if one stands in none. */
const placesIn = (head: Piece[], cells: Piece[]): number[] | null => {
  const places: number[] = []
  for (const { x, width } of cells) {
    const place = head.findIndex(
      (above, at) => at > (places.at(-1) ?? -1) && x < above.x + above.width && above.x < x + width,
    )
    if (place < 0) return null
    places.push(place)
  }
  return places
}

/**
 * The texts of rows, from top to bottom. A row with empty cells is written with all of them, by the fuller row above: otherwise an
 * amount that was received would stand below "paid".
 */
export const textsOf = (rows: Row[]): string[] => {
  let head: Piece[] = []
  return rows.map((row, at) => {
    const cells = cellsOf(row)
    if (at && rows[at - 1].y - row.y > 4 * row.height) head = []
    if (cells.length > 2 && cells.length >= head.length) head = cells
    const places = cells.length > 1 && cells.length < head.length && placesIn(head, cells)
    if (!places || places.at(-1) === places.length - 1) return lineOf(row)
    const texts = new Array<string>(places.at(-1)! + 1).fill('')
    for (const [index, place] of places.entries()) texts[place] = cells[index].text.trim()
    return texts.join(' | ')
  })
}
