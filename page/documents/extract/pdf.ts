import 'pdfjs-dist/legacy/build/pdf.worker.mjs'
import { getDocument, type PDFPageProxy, VerbosityLevel } from 'pdfjs-dist/legacy/build/pdf.mjs'
import { type Reading, type ReadingOptions, Unreadable } from './document'
import { type Line, linesOf, type Piece } from './pdf-lines'

const MAX_PAGES = 100

/** The pieces of a page, turned so that most of its text runs from left to right: tables often lie on their side. */
const piecesOf = async (page: PDFPageProxy): Promise<Piece[]> => {
  const { items } = await page.getTextContent()
  const turns: (Piece & { turn: number })[] = []
  const letters = [0, 0, 0, 0]
  for (const item of items) {
    if (!('str' in item) || !item.str.trim()) continue
    const [a, b, c, d, x, y] = item.transform as number[]
    const turn = (Math.round(Math.atan2(b, a) / (Math.PI / 2)) + 4) % 4
    letters[turn] += item.str.length
    const [right, up] = [
      [x, y],
      [y, -x],
      [-x, -y],
      [-y, x],
    ][turn]
    turns.push({
      text: item.str,
      x: right,
      y: up,
      width: item.width,
      height: Math.hypot(c, d) || item.height || 10,
      turn,
    })
  }
  const most = letters.indexOf(Math.max(...letters))
  return turns.filter(({ turn }) => turn === most)
}

const keyOf = (text: string) => text.toLowerCase().replace(/\s+/g, ' ')

/** Headers and footers that most pages repeat. The first page keeps them: they may name whom it is about. */
const repeated = (pages: Line[][]) => {
  const counts = new Map<string, number>()
  if (pages.length < 3) return counts
  for (const lines of pages) {
    const edges = new Set([lines[0], lines.at(-1)].filter(line => line && line.text.length <= 80))
    for (const key of new Set([...edges].map(line => keyOf(line!.text)))) counts.set(key, (counts.get(key) ?? 0) + 1)
  }
  const least = Math.max(3, Math.ceil(0.6 * pages.length))
  for (const [key, count] of counts) if (count < least) counts.delete(key)
  return counts
}

const marked = ({ text, height }: Line, usual: number) => {
  if (text.length < 120) {
    const size = height / usual
    if (size >= 1.18) return `${size >= 1.7 ? '#' : size >= 1.35 ? '##' : '###'} ${text}`
  }
  return text.replace(/^([•▪◦●]\s*|[·*–-]\s+)/, '- ')
}

/** Words that a line's end had cut in two are whole again. */
const mended = (lines: string[]) => {
  const out: string[] = []
  for (const line of lines) {
    const last = out.at(-1)
    const cut = last && /[^-]-$/.test(last) && /^[a-zà-ú]/.test(line) && !/^(#|- |\d+[.)])/.test(last)
    if (cut) out[out.length - 1] = last.slice(0, -1) + line
    else out.push(line)
  }
  return out
}

const openPdf = async (data: Uint8Array) => {
  try {
    return await getDocument({ data, verbosity: VerbosityLevel.ERRORS, isEvalSupported: false, disableFontFace: true })
      .promise
  } catch (error) {
    throw new Unreadable((error as Error).name === 'PasswordException' ? 'password' : 'damaged')
  }
}

export const readPDF = async (bytes: Uint8Array, { onProgress }: ReadingOptions): Promise<Reading> => {
  const document = await openPdf(bytes)
  const count = Math.min(document.numPages, MAX_PAGES)
  const pages: (Line[] | null)[] = []
  for (let number = 1; number <= count; number++) {
    try {
      const page = await document.getPage(number)
      pages.push(linesOf(await piecesOf(page)))
      page.cleanup()
    } catch (error) {
      console.warn(`Page ${number}`, error)
      pages.push(null)
    }
    onProgress?.(number / count)
  }
  const total = document.numPages
  await document.loadingTask.destroy()

  const read = pages.filter(lines => lines !== null)
  const heights = read.flat().map(({ height }) => height)
  const usual = heights.sort((a, b) => a - b)[Math.floor(heights.length / 2)] ?? 10
  const noise = repeated(read)
  const told = new Set<string>()
  const sections = pages.map((lines, index) => {
    const own = lines?.filter(({ text }) => {
      const key = keyOf(text)
      const again = told.has(key)
      if (noise.has(key)) told.add(key)
      return !again
    })
    const text = !lines
      ? '(página danificada)'
      : lines.length
        ? mended(own!.map(line => marked(line, usual))).join('\n')
        : '(sem texto: imagem ou página em branco)'
    return text && `\n\n=== Página ${index + 1} ===\n${text}`
  })
  const head = `[PDF — ${total} página(s)]`
  if (!heights.length) {
    if (read.length < pages.length) throw new Unreadable('damaged')
    return { text: `${head}\n\n(sem texto: só imagens)`, reason: 'onlyPictures' }
  }
  const rest = total > count ? `\n\n[... ${total - count} páginas omitidas]` : ''
  return {
    text: head + sections.join('') + rest,
    reason: read.length < pages.length ? 'damagedPages' : rest ? 'partial' : undefined,
  }
}
