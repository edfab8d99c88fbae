import { amount, type Reading, type ReadingOptions } from './document'
import { cellFormats } from './xlsx-formats'
import { walkXml } from './xml'
import type { Package } from './zip'

const MAX_ROWS = 5000
/** Characters of all sheets together. */
const MAX_TEXT = 4_000_000

interface Cell {
  column: number
  /** The text as stored; a number points into the shared strings. */
  value: string | number
}

interface Sheet {
  name: string
  rows: Cell[][]
  /** How many rows it has, as far as the file tells. */
  total: number
}

/** "BC12" is column 54. */
const columnOf = (reference: string) => {
  let column = 0
  for (const letter of reference) {
    if (letter < 'A' || letter > 'Z') break
    column = column * 26 + letter.charCodeAt(0) - 64
  }
  return column - 1
}

/** The sheets in the order of their tabs, each with its part of the package. */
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

const readSheet = async (
  pack: Package,
  { name, part }: { name: string; part: string },
  show: (value: string, style: number) => string,
): Promise<Sheet> => {
  const sheet: Sheet = { name, rows: [], total: 0 }
  let row: Cell[] = []
  let cell: Record<string, string> = {}
  let column = -1
  let value = ''
  let formula = ''
  let into: 'value' | 'formula' | '' = ''
  let phonetic = false
  let seen = 0

  await walkXml(pack.read(part), {
    open(element, attributes) {
      if (element === 'dimension') sheet.total = Number(attributes.ref?.match(/(\d+)$/)?.[1] ?? 0)
      else if (element === 'row') {
        row = []
        column = -1
        seen = Number(attributes.r) || seen + 1
      } else if (element === 'c') {
        cell = attributes
        column = attributes.r ? columnOf(attributes.r) : column + 1
        value = formula = ''
      } else if (element === 'rPh') phonetic = true
      else if (element === 'v' || (element === 't' && !phonetic)) into = 'value'
      else if (element === 'f') into = 'formula'
    },
    text(text) {
      if (into === 'value') value += text
      else if (into === 'formula') formula += text
    },
    close(element) {
      into = ''
      if (element === 'rPh') phonetic = false
      else if (element === 'c') {
        const shown =
          cell.t === 's'
            ? value && Number(value)
            : value === '' && formula
              ? `=${formula}`
              : cell.t === 'b'
                ? ['FALSO', 'VERDADEIRO'][Number(value)]
                : !cell.t || cell.t === 'n'
                  ? show(value, Number(cell.s ?? 0))
                  : value
        if (shown !== '') row.push({ column, value: shown })
      } else if (element === 'row' && row.length && sheet.rows.length < MAX_ROWS) sheet.rows.push(row)
    },
    enough: () => sheet.rows.length >= MAX_ROWS,
  })
  sheet.total = Math.max(sheet.total, seen)
  return sheet
}

/** The texts that the cells point at, and no others: a workbook may hold millions. */
const sharedStrings = async (pack: Package, needed: Set<number>) => {
  const strings = new Map<number, string>()
  const last = [...needed].reduce((most, index) => Math.max(most, index), -1)
  let index = 0
  let text = ''
  let inText = false
  let phonetic = false
  if (last < 0) return strings
  await walkXml(pack.read('xl/sharedStrings.xml'), {
    open(name) {
      if (name === 'si') text = ''
      else if (name === 'rPh') phonetic = true
      else if (name === 't') inText = !phonetic
    },
    text(piece) {
      if (inText) text += piece
    },
    close(name) {
      if (name === 't') inText = false
      else if (name === 'rPh') phonetic = false
      else if (name === 'si') {
        if (needed.has(index)) strings.set(index, text)
        index++
      }
    },
    enough: () => index > last,
  })
  return strings
}

const sheetText = ({ name, rows, total }: Sheet, strings: Map<number, string>, room: number) => {
  // Columns that are empty all the way down mean nothing; any other keeps its place in each row.
  const used = [...new Set(rows.flatMap(row => row.map(({ column }) => column)))].sort((a, b) => a - b)
  const places = new Map(used.map((column, place) => [column, place]))
  const lines: string[] = []
  for (const row of rows) {
    const values: string[] = []
    for (const { column, value } of row) {
      const text = typeof value === 'number' ? (strings.get(value) ?? '') : value
      values[places.get(column)!] = text.replace(/\s*\n\s*/g, ' ').trim()
    }
    const line = Array.from(values, value => value ?? '').join(' | ')
    room -= line.length
    if (room < 0) break
    if (/[^\s|]/.test(line)) lines.push(line)
  }
  const missing = rows.length === MAX_ROWS || room < 0 ? total - lines.length : 0
  if (missing > 0) lines.push(`[... ${amount(missing)} de ${amount(total)} linhas omitidas]`)
  return { text: `=== Aba ${name} ===\n\n${lines.join('\n')}`, missing: missing > 0 }
}

export const readXLSX = async (
  pack: Package,
  fileName: string,
  { onProgress, language }: ReadingOptions,
): Promise<Reading> => {
  const { sheets: parts, from1904 } = await sheetParts(pack)
  const show = await cellFormats(pack, from1904, language)
  const sheets: Sheet[] = []
  for (const part of parts) {
    sheets.push(await readSheet(pack, part, show))
    onProgress?.(sheets.length / (parts.length + 1))
  }
  const cells = sheets.flatMap(sheet => sheet.rows.flat())
  const strings = await sharedStrings(
    pack,
    new Set(cells.map(({ value }) => value).filter(value => typeof value === 'number')),
  )

  let room = MAX_TEXT
  let missing = false
  const texts: string[] = []
  for (const sheet of sheets) {
    if (!sheet.rows.length) continue
    const shown = sheetText(sheet, strings, room)
    room -= shown.text.length
    missing ||= shown.missing
    texts.push(shown.text)
  }
  if (!texts.length) return { text: `[Excel — ${fileName}] (sem texto legível)` }
  return { text: [`[Excel — ${fileName}]`, ...texts].join('\n\n'), reason: missing ? 'partial' : undefined }
}
