import { inOneLine, MAX_TEXT, type ReadingOptions, type ReadResult, shortened, superscript } from './document'
import { isOff, newListNumbering } from './docx-numbering'
import { walkXml } from './xml'
import type { Package } from './zip'

/** The part of the package with the text. Some programs add a number to its name. */
export const DOCX_BODY = /^word\/document\d*\.xml$/

/** Elements to skip: moved text at its old place, formatting before a tracked change, drawings repeated for old programs. */
const SKIPPED = new Set(['moveFrom', 'pPrChange', 'rPrChange', 'Fallback'])

/** The boxes and ticks of forms, which Word takes from symbol fonts: by the last digits of their codes. */
const FORM_SIGNS: Record<string, Record<string, string>> = {
  Wingdings: { FE: '☑', FD: '☒', A8: '☐', '6F': '☐', FC: '✓', FB: '✗' },
  'Wingdings 2': { 52: '☑', 53: '☒', 54: '☒', A3: '☐', 50: '✓', '4F': '✗' },
}

interface ListPlace {
  id?: string
  depth?: number
}

/** What a paragraph inherits from its style: whether it is a heading, and the list that numbers it. */
interface Style {
  list?: ListPlace
  isHeading?: boolean
}

interface Paragraph extends Style {
  text: string
}

const takeListPlace = (style: Style, name: string, value: string) => {
  if (name === 'numPr') style.list ??= {}
  else if (name === 'ilvl' && style.list) style.list.depth = Number(value)
  else if (name === 'numId' && style.list) style.list.id = value
}

/** Returns a function that finds a style by its id, with what it inherits from the styles that it is based on. */
const paragraphStyles = async (pack: Package) => {
  const styles = new Map<string, Style & { base?: string }>()
  let style: Style & { base?: string } = {}
  await walkXml(pack.read('word/styles.xml'), {
    open(name, attributes) {
      const value = attributes['w:val']
      if (name === 'style') styles.set(attributes['w:styleId'], (style = {}))
      else if (name === 'basedOn') style.base = value
      else if (name === 'outlineLvl') style.isHeading = true
      else takeListPlace(style, name, value)
    },
  })
  return (id: string): Style => {
    const whole: Style = {}
    // In a damaged file, styles may be based on each other.
    const seen = new Set<unknown>()
    for (let one = styles.get(id); one && !seen.has(one); one = styles.get(one.base ?? '')) {
      seen.add(one)
      if (one.list) whole.list = { ...one.list, ...whole.list }
      whole.isHeading ??= one.isHeading
    }
    return whole
  }
}

interface Context {
  pack: Package
  numberOf: Awaited<ReturnType<typeof newListNumbering>>
  styleOf: Awaited<ReturnType<typeof paragraphStyles>>
  /** Footnotes and endnotes by their ids, in the order in which the text refers to them. */
  notes: Map<string, string>
}

/** Reads one part of the package. Paragraphs are separated by empty lines, and each row of a table is one line. */
const readPart = async ({ pack, numberOf, styleOf, notes }: Context, part: string): Promise<string> => {
  let out = ''
  let size = 0
  let inText = false
  let isRaised = false
  /** How far a run was moved up by hand, in half points like its `sz`, the size of its letters. */
  let raisedBy = 0
  let isStruck = false
  /** Whether the text is an exponent in an equation. */
  let isExponent = false
  let isTicked = false
  let wasLine = false
  let note = ''
  // A text box stands within a paragraph, and a table may stand within a cell.
  const paragraphs: Paragraph[] = []
  const rows: string[][] = []

  const add = (text: string) => {
    const paragraph = paragraphs.at(-1)
    if (paragraph) paragraph.text += text
  }
  /** Puts an empty line between paragraphs, but none between the lines of a list or table. */
  const write = (text: string, isLine: boolean) => {
    const row = rows.at(-1)
    size += text.length
    if (row) row[row.length - 1] += (row.at(-1) && ' ') + inOneLine(text)
    else {
      out += (out && (isLine && wasLine ? '\n' : '\n\n')) + text
      wasLine = isLine
    }
  }

  await walkXml(pack.read(part), {
    skip: SKIPPED,
    open(name, attributes) {
      const value = attributes['w:val']
      const paragraph = paragraphs.at(-1)
      if (paragraph) takeListPlace(paragraph, name, value)
      if (name === 'p') paragraphs.push({ text: '' })
      else if (name === 'r') {
        isRaised = isStruck = false
        raisedBy = 0
      } else if (name === 'vertAlign') isRaised = value === 'superscript'
      else if (name === 'position') raisedBy = Number(value)
      // LibreOffice stores exponents of web pages like this. Text that is only moved into line is raised by less, as by the 3 pt
      // that Word suggests.
      else if (name === 'sz') isRaised ||= raisedBy > Number(value) / 3
      else if (name === 'strike' || name === 'dstrike') isStruck ||= !isOff(value)
      else if (name === 'sup') isExponent = true
      else if (name === 't') inText = true
      else if (name === 'tab' && !attributes['w:pos']) add('\t')
      else if (name === 'br' || name === 'cr') add('\n')
      else if (name === 'noBreakHyphen') add('-')
      else if (name === 'sym')
        add(FORM_SIGNS[attributes['w:font']]?.[(attributes['w:char'] ?? '').slice(-2).toUpperCase()] ?? '')
      else if (name === 'checkBox') isTicked = false
      // A form's box has its first state in `default`, and then the present one in `checked`.
      else if (name === 'default' || name === 'checked') isTicked = !isOff(value)
      else if (name === 'footnoteReference' || name === 'endnoteReference')
        add(`[${notes.set(name.replace('Reference', attributes['w:id']), '').size}]`)
      else if (name === 'pStyle' && paragraph) Object.assign(paragraph, styleOf(value))
      else if (name === 'tr') rows.push([])
      else if (name === 'tc') rows.at(-1)?.push('')
      else if (name === 'footnote' || name === 'endnote') {
        note = name + attributes['w:id']
        out = ''
      }
    },
    text(text) {
      if (!inText) return
      const shown = isRaised || isExponent ? superscript(text) : text
      // In a marked-up contract, a struck amount stands beside the one that replaces it. Until the paragraph is complete, it
      // stands between two characters that no XML has.
      add(isStruck ? shown.replace(/\S(.*\S)?/s, '\0$&\0') : shown)
    },
    close(name) {
      if (name === 't') inText = false
      else if (name === 'sup') isExponent = false
      else if (name === 'checkBox') add(isTicked ? '☒' : '☐')
      else if (name === 'p') {
        const { list, isHeading, ...paragraph } = paragraphs.pop()!
        const text = paragraph.text.replace(/\0(\s*)\0/g, '$1').replaceAll('\0', '~~')
        if (!text.trim()) return
        const line = (list ? numberOf(list.id ?? '', list.depth ?? 0) : '') + text
        write(isHeading ? line.trim() : line, !!list && !isHeading)
      } else if (name === 'tr') {
        const row = rows.pop()!
        if (row.some(Boolean)) write(row.join(' | '), true)
      } else if ((name === 'footnote' || name === 'endnote') && notes.has(note)) notes.set(note, out.trim())
    },
    enough: () => size > MAX_TEXT,
  })
  return out
}

export const readDOCX = async (pack: Package, { onProgress }: ReadingOptions): Promise<ReadResult> => {
  const context: Context = {
    pack,
    numberOf: await newListNumbering(pack),
    styleOf: await paragraphStyles(pack),
    notes: new Map(),
  }
  const body = await readPart(context, pack.names.find(name => DOCX_BODY.test(name))!)
  onProgress?.(0.8)

  /** Reads headers or footers. The first, odd and even pages often repeat them, so equal texts are taken once. */
  const textsOf = async (kind: RegExp) => {
    const texts = new Set<string>()
    for (const name of pack.names) if (kind.test(name)) texts.add(await readPart(context, name))
    return texts
  }
  const headers = await textsOf(/^word\/header\d*\.xml$/)
  const footers = await textsOf(/^word\/footer\d*\.xml$/)
  for (const part of ['word/footnotes.xml', 'word/endnotes.xml']) await readPart(context, part)
  const notes = [...context.notes.values()].map((text, index) => `[${index + 1}] ${text}`).join('\n')
  return shortened([...headers, body, notes, ...footers].filter(Boolean).join('\n\n'), MAX_TEXT)
}
