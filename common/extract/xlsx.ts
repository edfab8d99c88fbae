import { formatNumber, inOneLine, MAX_TEXT, type ReadingOptions, type ReadResult } from './document'
import { readCellFormats } from './xlsx-formats'
import { walkXml } from './xml'
import type { Package } from './zip'

/** The most rows that are read of one sheet. */
const MAX_ROWS = 5000
/** The most cells that are read of all sheets together. */
const MAX_CELLS = 1_000_000
const MAX_COLUMNS = 16_384

/** Elements to skip: the pronunciation beside a Japanese text. */
const SKIPPED = new Set(['rPh'])

interface Cell {
  column: number
  /** The text, or an index into the shared strings. */
  value: string | number
  /** Whether it is struck out, such as an item that was cancelled. */
  isStruck: boolean
}

interface Row {
  number: number
  cells: Cell[]
}

interface Sheet {
  name: string
  rows: Row[]
  cells: number
  /** The number of rows that the file declares, or 0. */
  total: number
  isCut: boolean
}

/** The column's index: 54 for "BC12". */
const columnOf = (reference: string) => {
  let column = 0
  for (const letter of reference) {
    if (letter < 'A' || letter > 'Z') break
    column = column * 26 + letter.charCodeAt(0) - 64
  }
  return column - 1
}

/** The sheets in the order of their tabs, each with its path in the package. */
const sheetParts = async (pack: Package) => {
  const targets = new Map<string, string>()
  await walkXml(pack.read('xl/_rels/workbook.xml.rels'), {
    open(name, { Id, Target }) {
      if (name === 'Relationship') targets.set(Id, Target.startsWith('/') ? Target.slice(1) : `xl/${Target}`)
    },
  })
  const sheets: { name: string; part: string }[] = []
  let from1904 = false
  await walkXml(pack.read('xl/workbook.xml'), {
    open(name, attributes) {
      if (name === 'workbookPr') from1904 = /^(1|true)$/.test(attributes.date1904)
      const id = Object.keys(attributes).find(key => key.endsWith(':id'))
      const part = name === 'sheet' && id && targets.get(attributes[id])
      if (part && /worksheets\//.test(part)) sheets.push({ name: attributes.name, part })
    },
  })
  return { sheets, from1904 }
}

/** Matches a row without content. It can't run past the next "<", so that text full of "<row" takes linear time. */
const EMPTY_ROW = /<row\b[^<>]*(?:\/>|>(?:<c\b[^<>]*\/>)*<\/row>)/g
/** Matches the end of a piece if an empty row may begin there. `LONGEST_ROW` limits how much of it is kept. */
const HALF_ROW = /<(?:r|ro|row\b[^<>]*(?:>(?:<c\b[^<>]*\/>)*(?:<[^<>]*)?)?)?$/
const LONGEST_ROW = 1_000_000

/** Removes empty rows before they are parsed: people often format a sheet down to its last row, which makes a million of them. */
async function* filledRows(pack: Package, part: string) {
  let unfinished = ''
  for await (const piece of pack.read(part)) {
    const text = unfinished + piece
    const filled = text.replace(EMPTY_ROW, '')
    pack.skip(text.length - filled.length)
    unfinished = filled.slice(-LONGEST_ROW).match(HALF_ROW)?.[0] ?? ''
    if (unfinished.length === LONGEST_ROW) unfinished = ''
    yield filled.slice(0, filled.length - unfinished.length)
  }
  yield unfinished
}

const readSheet = async (
  pack: Package,
  { name, part }: { name: string; part: string },
  { formatCell, isStruck }: Awaited<ReturnType<typeof readCellFormats>>,
  maxCells: number,
): Promise<Sheet> => {
  const sheet: Sheet = { name, rows: [], cells: 0, total: 0, isCut: false }
  let row: Row = { number: 0, cells: [] }
  let cell: Record<string, string> = {}
  let column = -1
  let value = ''
  let formula = ''
  let into: 'value' | 'formula' | '' = ''

  await walkXml(filledRows(pack, part), {
    skip: SKIPPED,
    open(element, attributes) {
      if (element === 'dimension') sheet.total = Number(attributes.ref?.match(/(\d+)$/)?.[1] ?? 0)
      else if (element === 'row') {
        row = { number: Number(attributes.r) || row.number + 1, cells: [] }
        column = -1
        sheet.isCut = sheet.rows.length >= MAX_ROWS || sheet.cells >= maxCells
      } else if (element === 'c') {
        cell = attributes
        column = attributes.r ? columnOf(attributes.r) : column + 1
        value = formula = ''
      } else if (element === 'v' || element === 't') into = 'value'
      else if (element === 'f') into = 'formula'
    },
    text(text) {
      if (into === 'value') value += text
      else if (into === 'formula') formula += text
    },
    close(element) {
      into = ''
      if (element === 'c') {
        const shown =
          cell.t === 's'
            ? value && Number(value)
            : value === '' && formula && !cell.t
              ? `=${formula}`
              : !cell.t || /^[nb]$/.test(cell.t)
                ? formatCell(cell.t === 'b' ? value === '1' : value, Number(cell.s ?? 0))
                : value
        if (shown !== '' && !sheet.isCut && row.cells.length < MAX_COLUMNS)
          row.cells.push({ column, value: shown, isStruck: isStruck(Number(cell.s ?? 0)) })
      } else if (element === 'row' && row.cells.length) {
        sheet.rows.push(row)
        sheet.cells += row.cells.length
      }
    },
    enough: () => sheet.isCut,
  })
  return sheet
}

/** Loads the shared strings that cells refer to, and no others: a workbook may have millions. */
const sharedStrings = async (pack: Package, needed: Set<number>) => {
  const strings = new Map<number, string>()
  let index = 0
  let text = ''
  let inText = false
  if (!needed.size) return strings
  await walkXml(pack.read('xl/sharedStrings.xml'), {
    skip: SKIPPED,
    open(name) {
      if (name === 'si') text = ''
      else if (name === 't') inText = true
    },
    text(piece) {
      if (inText) text += piece
    },
    close(name) {
      if (name === 't') inText = false
      else if (name === 'si') {
        if (needed.has(index)) strings.set(index, text)
        index++
      }
    },
    enough: () => strings.size === needed.size,
  })
  return strings
}

const sheetText = ({ name, rows, total, isCut }: Sheet, strings: Map<number, string>, room: number) => {
  // Columns without any value are dropped; all others keep their place in each row.
  const used = [...new Set(rows.flatMap(({ cells }) => cells.map(({ column }) => column)))].sort((a, b) => a - b)
  const places = new Map(used.map((column, place) => [column, place]))
  const lines: string[] = []
  let lastRow = 0
  for (const { number, cells } of rows) {
    const values: string[] = []
    for (const { column, value, isStruck } of cells) {
      const text = typeof value === 'number' ? (strings.get(value) ?? '') : value
      const place = places.get(column)!
      room -= text.length + 3 * (place - values.length)
      if (room < 0) break
      const line = inOneLine(text)
      values[place] = isStruck && line ? `~~${line}~~` : line
    }
    if (room < 0) break
    lastRow = number
    if (values.some(Boolean)) lines.push(Array.from(values, value => value ?? '').join(' | '))
  }
  const isShort = isCut || room < 0
  if (isShort)
    lines.push(
      total > lastRow
        ? `[... ${formatNumber(total - lastRow)} de ${formatNumber(total)} linhas omitidas]`
        : '[... as demais linhas foram omitidas]',
    )
  return { text: `=== Aba ${name} ===\n\n${lines.join('\n')}`, isShort }
}

export const readXLSX = async (
  pack: Package,
  fileName: string,
  { onProgress, language }: ReadingOptions,
): Promise<ReadResult> => {
  const { sheets: parts, from1904 } = await sheetParts(pack)
  const formats = await readCellFormats(pack, from1904, language)
  const sheets: Sheet[] = []
  let room = MAX_CELLS
  for (const part of parts) {
    const sheet = await readSheet(pack, part, formats, room)
    room -= sheet.cells
    sheets.push(sheet)
    onProgress?.(sheets.length / (parts.length + 1))
  }
  const needed = new Set<number>()
  for (const { rows } of sheets)
    for (const { cells } of rows) for (const { value } of cells) if (typeof value === 'number') needed.add(value)
  const strings = await sharedStrings(pack, needed)

  const texts = [`[Excel — ${fileName}]`]
  let charsLeft = MAX_TEXT
  let reason: ReadResult['reason']
  for (const sheet of sheets) {
    if (!sheet.rows.length && !sheet.isCut) continue
    const { text, isShort } = sheetText(sheet, strings, charsLeft)
    charsLeft -= text.length
    if (isShort) reason = 'partial'
    texts.push(text)
  }
  return { text: texts.length > 1 ? texts.join('\n\n') : `${texts[0]} (sem texto legível)`, reason }
}
