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
 * that were placed one by one have no blank between them. A table's row can have narrow gaps that are all alike.
 */
export const cellsOf = ({ pieces, y, height }: Row, isTable = false): Piece[] => {
  const cells: Piece[] = []
  const gaps = pieces.map((piece, at) => (at ? piece.x - pieces[at - 1].x - pieces[at - 1].width : 0) / height)
  const blank = Math.min(...gaps.filter(gap => gap > 0.13))
  pieces.forEach((piece, at) => {
    const gap = gaps[at]
    const cell = cells.at(-1)
    const apart = gap > (isTable ? 0.7 : 2.5) || (gap > 0.9 && gap > 1.5 * blank) || (gap > 0.6 && pieces[at - 1]?.ends)
    const isAbove = (text: { y: number; height: number }) =>
      piece.height < RAISED_HEIGHT * text.height && piece.y > text.y + 0.15 * text.height
    // The mark of a footnote stands before its text, which may begin with a number. The 1 of 1/2 isn't a mark.
    const isRaised = gaps[at + 1] <= 0.13 && isAbove(pieces[at + 1]) && !/^[/⁄]/.test(pieces[at + 1].text)
    const text =
      isRaised || (cell && !apart && gap <= 0.13 && isAbove({ y, height })) ? superscript(piece.text) : piece.text
    if (!cell || apart) cells.push({ ...piece, text })
    else {
      cell.text += gap > 0.13 && !/\s$/.test(cell.text) && !/^\s/.test(piece.text) ? ' ' : ''
      cell.text += text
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

/** For each cell, the one column of `head` that it stands in; null if there is a cell with none or several, or two share one. */
const placesIn = (head: Piece[], cells: Piece[]): number[] | null => {
  const places = cells.map(({ x, width }) => {
    const isAbove = (above: Piece) => x < above.x + above.width && above.x < x + width
    const place = head.findIndex(isAbove)
    return place === head.findLastIndex(isAbove) ? place : -1
  })
  return places.every((place, at) => place > (places[at - 1] ?? -1)) ? places : null
}

/** The last table of a document, which may go on on the next page. */
export interface LastTable {
  /** The cells with the names of its columns, or its fullest row. */
  head: Piece[]
  /**
   * The fewest cells of a row that begins another table. While this one goes on, that is as many as `head` has: below names that
   * stand apart from their amounts, a row with an empty cell must not be taken for a new head.
   */
  least: number
}

/**
 * The texts of rows, from top to bottom. A table that leaves out cells in the middle of a row is written with all of them:
 * otherwise an amount that was received would stand below "paid".
 */
export const textsOf = (rows: Row[], last: LastTable): string[] => {
  const texts = rows.map(lineOf)
  let table: { at: number; cells: Piece[]; places: number[] }[] = []
  const endTable = () => {
    const hasGaps = table.some(({ places }) => places.at(-1)! - places[0] >= places.length)
    const below = table.filter(({ cells }) => cells !== last.head)
    // Lines of a form or a résumé only stand at the left and at the right, whatever is above them.
    if (!hasGaps || new Set(below.flatMap(({ places }) => places)).size < 3) return
    for (const { at, cells, places } of table) {
      const written = new Array<string>(places.at(-1)! + 1).fill('')
      for (const [index, place] of places.entries()) written[place] = cells[index].text.trim()
      texts[at] = written.join(' | ')
    }
  }
  for (const [at, row] of rows.entries()) {
    const cells = cellsOf(row, true)
    if (at && rows[at - 1].y - row.y > 4 * row.height) {
      endTable()
      table = []
      Object.assign(last, { head: [], least: 3 })
    }
    const places = placesIn(last.head, cells)
    if (places && cells.length > 1) table.push({ at, cells, places })
    else if (!places && cells.length === 1) last.least = 3
    else if (cells.length >= last.least) {
      endTable()
      Object.assign(last, { head: cells, least: cells.length })
      table = [{ at, cells, places: [...cells.keys()] }]
    }
  }
  endTable()
  return texts
}
