import 'pdfjs-dist/legacy/build/pdf.worker.mjs'
import { getDocument, VerbosityLevel } from 'pdfjs-dist/legacy/build/pdf.mjs'
import { type ReadingOptions, type ReadResult, Unreadable } from './document'
import { joinHyphenated } from './hyphens'
import { columnsOf } from './pdf-columns'
import { type LastTable, type Piece, type Row, rowsOf, textsOf } from './pdf-lines'
import { piecesOf } from './pdf-pieces'
import { joinTableCells } from './pdf-tables'

interface Line extends Row {
  text: string
}

/** The lines of a text in reading order. */
const linesOf = (pieces: Piece[], lastTable: LastTable): Line[] =>
  columnsOf(pieces).flatMap(part => {
    const rows = rowsOf(joinTableCells(part))
    const texts = textsOf(rows, lastTable)
    return rows.map((row, at) => ({ ...row, text: texts[at] }))
  })

/** The words of a line, whether or not it is written as a row of a table. */
const wordsOf = ({ text }: Line) => text.replace(/[\s|]+/g, ' ').trim()

const keyOf = (line: Line) => `${Math.round(line.y)} ${wordsOf(line)}`

/**
 * Removes headers and footers that most pages repeat in the same place. They stay where they first occur, since they may say whom
 * the document is about.
 */
const withoutRepeated = (pages: Line[][]): Line[][] => {
  if (pages.length < 3) return pages
  const counts = new Map<string, number>()
  for (const lines of pages) for (const key of new Set(lines.map(keyOf))) counts.set(key, (counts.get(key) ?? 0) + 1)
  const minCount = Math.max(3, Math.ceil(0.6 * pages.length))
  const seen = new Set<string>()
  return pages.map(lines => {
    const isNoise = (line: Line) => counts.get(keyOf(line))! >= minCount && seen.has(wordsOf(line))
    const first = lines.findIndex(line => !isNoise(line))
    const last = lines.findLastIndex(line => !isNoise(line))
    for (const line of lines) seen.add(wordsOf(line))
    return first < 0 ? [] : lines.slice(first, last + 1)
  })
}

/** The most lines of a heading. More large lines in a row are plain text, in a document of mostly small print. */
const HEADING_LINES = 3

/** Whether a line is among many of the same size, and so no heading. */
const isAmongMany = (lines: Line[], at: number) => {
  const { height } = lines[at]
  const isAlike = (line?: Line) => !!line && Math.abs(line.height - height) < 0.02 * height
  let first = at
  let last = at
  while (last - first < HEADING_LINES && isAlike(lines[first - 1])) first--
  while (last - first < HEADING_LINES && isAlike(lines[last + 1])) last++
  return last - first >= HEADING_LINES
}

const asMarkdown = (lines: Line[], at: number, usualHeight: number) => {
  const { text, height } = lines[at]
  const size = height / usualHeight
  if (size >= 1.18 && text.length < 120 && !isAmongMany(lines, at)) {
    return `${size >= 1.7 ? '#' : size >= 1.35 ? '##' : '###'} ${text}`
  }
  return text.replace(/^([•▪◦●]\s*|[·*–-]\s+)/, '- ')
}

/** The most lines of text on a scanned page, such as the name of the app that made it or a library's notice. */
const SCAN_LINES = 3

const openPdf = async (data: Uint8Array, characterMaps: ReadingOptions['characterMaps']) => {
  try {
    return await getDocument({
      data,
      verbosity: VerbosityLevel.ERRORS,
      isEvalSupported: false,
      disableFontFace: true,
      useWorkerFetch: false,
      ...(typeof characterMaps === 'string' ? { cMapUrl: characterMaps } : { BinaryDataFactory: characterMaps }),
    }).promise
  } catch (error) {
    throw new Unreadable((error as Error).name === 'PasswordException' ? 'password' : 'damaged')
  }
}

export const readPDF = async (
  bytes: Uint8Array,
  { onProgress, characterMaps, pages: maxPages = 100 }: ReadingOptions,
): Promise<ReadResult> => {
  const document = await openPdf(bytes, characterMaps)
  const count = Math.min(document.numPages, maxPages)
  const pages: (Line[] | null)[] = []
  const lastTable = { head: [], least: 3 }
  for (let number = 1; number <= count; number++) {
    try {
      const page = await document.getPage(number)
      pages.push((await piecesOf(page)).flatMap(pieces => linesOf(pieces, lastTable)))
      page.cleanup()
    } catch (error) {
      console.warn(`Page ${number}`, error)
      pages.push(null)
    }
    onProgress?.(number / count)
  }
  const total = document.numPages
  await document.loadingTask.destroy()

  const heights = pages.flatMap(lines => lines?.map(({ height }) => height) ?? []).sort((a, b) => a - b)
  const usualHeight = heights[Math.floor(heights.length / 2)]
  const damaged = pages.filter(lines => !lines).length
  const head = `[PDF — ${total} página(s)]`
  if (!heights.length) {
    if (damaged) throw new Unreadable('damaged')
    return { text: `${head}\n\n(sem texto: só imagens)`, reason: 'onlyPictures' }
  }

  const ownLines = withoutRepeated(pages.map(lines => lines ?? []))
  const markdown = joinHyphenated(ownLines.map(lines => lines.map((_, at) => asMarkdown(lines, at, usualHeight))))
  // A page that only repeats more than that is a copy of another.
  const isPicture = (lines: Line[], at: number) => !ownLines[at].length && lines.length <= SCAN_LINES
  const sections = pages.map((lines, index) => {
    const text = !lines
      ? '(página danificada)'
      : isPicture(lines, index)
        ? '(sem texto: imagem ou página em branco)'
        : markdown[index].join('\n')
    return text && `\n\n=== Página ${index + 1} ===\n${text}`
  })
  const isScan = pages.filter((lines, at) => lines && isPicture(lines, at)).length > count / 2
  const skippedNote = total > count ? `\n\n[... ${total - count} páginas omitidas]` : ''
  return {
    text: head + sections.join('') + skippedNote,
    reason: damaged ? 'damagedPages' : isScan ? 'mostlyPictures' : skippedNote ? 'partial' : undefined,
  }
}
