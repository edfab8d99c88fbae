import { areRaised, lineOf, type Piece, rowsOf } from './pdf-lines'

/** Lines that follow each other in the file, one below the other, as in a table's cell or a paragraph. */
interface Block {
  pieces: Piece[]
  lines: number
  left: number
  right: number
  top: number
  bottom: number
}

const blocksOf = (pieces: Piece[]): Block[] => {
  const blocks: Block[] = []
  let last: Piece | undefined
  for (const piece of [...pieces].sort((a, b) => a.at - b.at)) {
    const { x, y, width, height } = piece
    const block = blocks.at(-1)
    const drop = last ? (last.y - y) / height : 0
    const gap = last ? (x - last.x - last.width) / height : 0
    const isSameLine = Math.abs(drop) < 0.3 && gap > -0.5 && gap < 1.2
    const isNextLine =
      drop > 0.8 && drop < 1.6 && height === last?.height && block && x < block.right && x + width > block.left
    const isRaised = !!last && drop < 0 && areRaised({ ...piece, pieces: [piece] }, { ...last, pieces: [last] })
    if (block && (isSameLine || isNextLine || isRaised)) {
      block.pieces.push(piece)
      block.left = Math.min(block.left, x)
      block.right = Math.max(block.right, x + width)
      block.bottom = Math.min(block.bottom, y)
      if (isNextLine) block.lines++
    } else blocks.push({ pieces: [piece], lines: 1, left: x, right: x + width, top: y + 0.7 * height, bottom: y })
    // What follows a raised mark is on the line of the text before it.
    if (!isRaised) last = piece
  }
  return blocks
}

/** Whether blocks are a table's row with running text: side by side, level at their top or middle, some with more lines. */
const isRow = (blocks: Block[]) => {
  const tallest = blocks.reduce((most, block) => (block.lines > most.lines ? block : most))
  const near = tallest.pieces[0].height / 4
  const isLevel = ({ top, bottom }: Block) =>
    Math.abs(top - tallest.top) < near || Math.abs(top + bottom - tallest.top - tallest.bottom) < 2 * near
  return (
    new Set(blocks.map(({ lines }) => lines)).size > 1 &&
    tallest.lines < 15 &&
    blocks.every(isLevel) &&
    [...blocks].sort((a, b) => a.left - b.left).every((block, at, all) => !at || block.left >= all[at - 1].right)
  )
}

/** The lines of a cell as one. Chinese words have no blanks between them, and a line may end within one. */
const joinedLines = (pieces: Piece[]) =>
  rowsOf(pieces)
    .map(lineOf)
    .join('\n')
    .replace(/(?<=\p{Script=Han})\n(?=\p{Script=Han})/gu, '')
    .replaceAll('\n', ' ')

/** Joins the lines of each cell, and puts the cells of a row on the same line. */
export const joinTableCells = (pieces: Piece[]): Piece[] => {
  const groups: Block[][] = []
  let bottom = Number.NEGATIVE_INFINITY
  for (const block of blocksOf(pieces).sort((a, b) => b.top - a.top)) {
    if (block.top > bottom && groups.length) groups.at(-1)!.push(block)
    else groups.push([block])
    bottom = groups.at(-1)!.length > 1 ? Math.min(bottom, block.bottom) : block.bottom
  }
  return groups.flatMap(group => {
    if (!isRow(group)) return group.flatMap(block => block.pieces)
    const y = Math.max(...group.map(({ pieces }) => pieces[0].y))
    return group.map(({ pieces, left, right }) => ({
      ...pieces[0],
      // The gap to the next cell may count as part of this one: "500" must not run into "12 meses".
      text: `${joinedLines(pieces)}   `,
      x: left,
      width: right - left,
      y,
      ends: true,
    }))
  })
}
