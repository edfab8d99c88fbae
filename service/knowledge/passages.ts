import { countWords } from '../../common/text'
import { limitCombiningMarks } from '../words'

/** A piece of a document, short enough to go with a question and long enough to be understood by itself. */
export interface Passage {
  /** The headings above it, the outermost first, and in the middle of a table the names of its columns. */
  heads: string
  text: string
}

/** Searches find more in passages of this size than in longer ones, and as much as in shorter ones. */
const MAX_WORDS = 400
/** The most characters of a passage, since a line without spaces is one word of any length. */
const MAX_CHARS = 4000
/** A heading begins a new passage only after this many words: short sections say more together. */
const FEW_WORDS = 200

const fits = (text: string) => text.length <= MAX_CHARS && countWords(text) <= MAX_WORDS

/** Where a long paragraph may be cut, best places first. Line ends keep the rows of a table whole. */
const JOINTS = [/(?<=\n)/, /(?<=[.!?…;][)"'”»]?\s)|(?<=[。！？；])/u, /(?<=\s)/, /(?<=\p{Script=Han})/u]

const cut = (text: string, joints = JOINTS): string[] => {
  if (fits(text)) return [text]
  const [joint, ...otherJoints] = joints
  if (!joint) return text.match(/[\s\S]{1,2000}/gu) ?? []
  const pieces: string[] = []
  let piece = ''
  let words = 0
  for (const part of text.split(joint)) {
    const partWords = countWords(part)
    if (piece && (words + partWords > MAX_WORDS || piece.length + part.length > MAX_CHARS)) {
      pieces.push(piece)
      piece = ''
      words = 0
    }
    piece += part
    words += partWords
  }
  pieces.push(piece)
  return pieces.flatMap(one => (fits(one) ? [one] : cut(one, otherJoints)))
}

/** The kind of value that a cell has, such as an amount in reais, with its column. Empty without digits. A year is a name. */
const kindOfValue = (cell: string, column: number) =>
  /\d/.test(cell) ? `${column} ${cell.replace(/\b(19|20)\d\d$/, 'year').replace(/[\d.,\s-]+/g, '')}` : ''

/**
 * The row of a table that names its columns: the first one that is as wide as most, if values are below it and none like them in
 * it. Empty for other text: a row of values above each passage would be found in place of the right one.
 */
const columnsOf = (text: string) => {
  const rows = text.split('\n', 20).map(row => row.split(' | '))
  const usual = rows.map(({ length }) => length).sort((a, b) => a - b)[rows.length >> 1]
  const [names, ...below] = rows.slice(rows.findIndex(({ length }) => length >= usual))
  const kinds = new Set(below.flatMap(row => row.map(kindOfValue)).filter(Boolean))
  const areNames = usual > 1 && kinds.size && !names.some((cell, column) => kinds.has(kindOfValue(cell, column)))
  return areNames ? names.join(' | ').slice(0, 500) : ''
}

/** Unifies line ends and accents, and removes characters that databases and models don't take. */
export const cleanText = (text: string) =>
  limitCombiningMarks(text)
    .replace(/\r\n?/g, '\n')
    .replace(/[\0\uFEFF\uFFFE\uFFFF]/g, '')
    .replace(/(?<![^\S\n])[^\S\n]+$/gm, '')
    .normalize('NFC')
    .trim()

/** Whether a paragraph may be the title of what follows, such as "CLÁUSULA 5ª – DO PREÇO". Few documents mark theirs as such. */
const mayBeTitle = (text: string) => text.length <= 120 && !/[.!?;:,…。！？；：，]$/.test(text)

/** Matches the mark with which a page of a PDF begins. */
const PAGE = /^=== Página \d+ ===/

/** Cuts a clean text at its paragraphs and headings. A passage that begins within a page has the mark of that page, too. */
export const cutPassages = (text: string): Passage[] => {
  const passages: Passage[] = []
  const path: string[] = []
  let heads = ''
  let page = ''
  let parts: string[] = []
  let words = 0
  let length = 0
  const close = () => {
    if (parts.length) passages.push({ heads, text: parts.join('\n\n') })
    parts = []
    words = length = 0
  }
  const add = (part: string, columns = '') => {
    const partWords = countWords(part)
    if (words + partWords > MAX_WORDS || length + part.length > MAX_CHARS) {
      const title = parts.length > 1 && mayBeTitle(parts.at(-1)!) ? parts.pop() : undefined
      close()
      if (title) add(title)
    }
    if (!parts.length) heads = [...path, columns].filter(Boolean).join(' › ')
    const ownPage = part.match(PAGE)?.[0]
    parts.push(parts.length || ownPage || !page ? part : `${page}\n${part}`)
    page = ownPage ?? page
    words += partWords
    length += part.length + 2
  }
  for (const block of text.split(/\n{2,}|\n(?=#{1,6} )|\n(?<=^#{1,6} .*\n)/m)) {
    // The sheets of a workbook often have the same rows, each for another month or company.
    const [, marks = '', heading, sheet] = block.match(/^(?:(#{1,6}) +(.+)|=== Aba (.+) ===)$/) ?? []
    const title = heading ?? sheet
    if (title) {
      if (words >= FEW_WORDS) close()
      path.length = Math.min(path.length, marks.length)
      path[marks.length] = title.slice(0, 120)
    }
    const pieces = cut(block)
    const columns = pieces.length > 1 ? columnsOf(block) : ''
    for (const [at, part] of pieces.entries()) if (part.trim()) add(part.trim(), at ? columns : '')
  }
  close()
  return passages
}
