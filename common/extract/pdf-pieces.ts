import type { PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs'
import type { Piece } from './pdf-lines'

/** Rotates a point by quarter turns, so that text written in that direction becomes horizontal. */
const rotate = (x: number, y: number, turn: number) =>
  [
    [x, y],
    [y, -x],
    [-x, -y],
    [-y, x],
  ][turn]

/** Pairs of a radical and the character of the same shape, where Unicode pairs it with none, or with a traditional one. */
const RADICAL_PAIRS =
  '⺒巳⼾户⺠民⻁虎⻄西⻅见⻆角⻉贝⻋车⻑長⻓长⻔门⻘青⻙韦⻚页⻛风⻜飞⻝食⻢马⻣骨⻤鬼⻥鱼⻦鸟⻧卤⻨麦⻩黄⻬齐⻮齿⻰龙㬵胶'
const CHARACTER_OF = new Map(RADICAL_PAIRS.match(/../gu)!.map(([radical, character]) => [radical, character]))

/**
 * Browsers print many Chinese characters, such as those for "day" and "person", as the radical of the same shape, which no search
 * finds. This brings the characters back.
 */
const withoutRadicals = (text: string) =>
  text.replace(/[\u2e80-\u2fd5㬵]/g, radical => CHARACTER_OF.get(radical) ?? radical.normalize('NFKC'))

interface Field {
  fieldType?: string
  fieldValue?: unknown
  exportValue?: string
  rect: number[]
}

/** The value that was entered or ticked in a form's field. */
const fieldText = ({ fieldType, fieldValue, exportValue }: Field) => {
  if (fieldType === 'Btn') return fieldValue && fieldValue === exportValue ? '[x]' : ''
  return fieldType === 'Tx' || fieldType === 'Ch' ? String(fieldValue ?? '').replace(/\s+/g, ' ') : ''
}

/**
 * The pieces of a page, grouped by the direction of the text, the main one first: tables often lie on their side, and notes stand
 * along the margin.
 */
export const piecesOf = async (page: PDFPageProxy): Promise<Piece[][]> => {
  const { items } = await page.getTextContent()
  const directions: Piece[][] = [[], [], [], []]
  const letters = [0, 0, 0, 0]
  let last: Piece | undefined
  for (const item of items) {
    if (!('str' in item)) continue
    if (!item.str.trim()) {
      if (item.hasEOL && last) last.ends = true
      continue
    }
    const [a, b, c, d, left, bottom] = item.transform as number[]
    const turn = (Math.round(Math.atan2(b, a) / (Math.PI / 2)) + 4) % 4
    const [x, y] = rotate(left, bottom, turn)
    const height = Math.hypot(c, d) || item.height || 10
    last = {
      at: directions[turn].length,
      text: withoutRadicals(item.str),
      x,
      y,
      width: item.width,
      height,
      ends: item.hasEOL,
    }
    directions[turn].push(last)
    letters[turn] += item.str.length
  }

  const main = letters.indexOf(Math.max(...letters))
  for (const field of (await page.getAnnotations()) as Field[]) {
    const text = fieldText(field)
    if (!text.trim()) continue
    const [left, bottom] = rotate(field.rect[0], field.rect[1], main)
    const [right, top] = rotate(field.rect[2], field.rect[3], main)
    const height = Math.min(Math.abs(top - bottom), 12)
    directions[main].push({
      at: directions[main].length,
      text,
      x: Math.min(left, right),
      // The baseline is a little above the lower edge of the field.
      y: Math.min(bottom, top) + height / 4,
      width: Math.abs(right - left),
      height,
      ends: true,
    })
  }
  return [directions[main], ...directions.filter((_, turn) => turn !== main)]
}
