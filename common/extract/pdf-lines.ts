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

export const rowsOf = (pieces: Piece[]): Row[] => {
  const rows: Row[] = []
  for (const piece of [...pieces].sort((a, b) => b.y - a.y)) {
    const { y, height } = piece
    const row = rows.at(-1)
    // Raised marks come first, and may stand higher than any other text that belongs to the row.
    const reach = row && row.height < 0.8 * height ? 0.5 : 0.45
    if (row && row.y - y <= Math.max(2, reach * Math.max(row.height, height))) {
      row.pieces.push(piece)
      if (height > row.height) Object.assign(row, { y, height })
    } else rows.push({ y, height, pieces: [piece] })
  }
  for (const row of rows) row.pieces.sort((a, b) => a.x - b.x)
  return rows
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
      const isRaised = gap <= 0.13 && piece.height < 0.8 * height && piece.y > y + 0.15 * height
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
