import { type ReadResult, superscript } from './document'
import { newParser } from './markup'

const HIDDEN = new Set('script style noscript template svg math head title nav aside footer'.split(' '))
const PARAGRAPHS = new Set('p h1 h2 h3 h4 h5 h6 ul ol dl table pre blockquote section article main header'.split(' '))
const LINES = new Set(
  'div li tr dt dd caption form fieldset figure figcaption address details summary hr option'.split(' '),
)

/** Elements whose text is struck out: a former price or amount, beside the one that replaces it. */
const STRUCK = new Set(['s', 'strike', 'del'])

/** A table that is being read. The places of a cell that spans several rows or columns stay empty, but for the first. */
interface Table {
  row: number
  /** Where the present cell begins, and where the next one may. */
  cell: number
  next: number
  /** For each column, the last row that a cell has reached so far. */
  reach: number[]
  /** How many cells of the row are written, with the empty ones. */
  written: number
  rowspan: number
  colspan: number
}

const newTable = (): Table => ({ row: 0, cell: 0, next: 0, reach: [], written: 0, rowspan: 1, colspan: 1 })

/** The text that a person would read on the page. */
export const stripHtmlToText = (source: string): string => {
  const out: string[] = []
  let endsBlank = true
  let breaks = 0
  let pre = 0
  let raised = 0
  let raisedFrom = 0
  let struck = 0
  let struckFrom = 0
  const tables: Table[] = []
  const addBreaks = (name: string) => {
    breaks = Math.max(breaks, PARAGRAPHS.has(name) ? 2 : LINES.has(name) ? 1 : 0)
  }
  const write = (piece: string) => {
    const text = pre ? (breaks ? piece.replace(/^\s*\n/, '') : piece) : endsBlank || breaks ? piece.trimStart() : piece
    if (!text) return
    if (out.length) out.push('\n'.repeat(breaks))
    out.push(text)
    endsBlank = /\s$/.test(text.slice(-1))
    breaks = 0
  }
  // A small page can name huge spans, but its text must not grow much longer than the page.
  let room = source.length
  const beginCell = (table = newTable()) => {
    for (; table.reach[table.next] >= table.row && room > 0; room--) table.next++
    table.cell = table.next++
    table.rowspan = table.colspan = 1
    for (; table.written <= table.cell; table.written++) write(' | ')
  }
  const spanCell = (table: Table, name: 'rowspan' | 'colspan', value: string) => {
    table[name] = Math.max(1, Math.min(Number.parseInt(value, 10) || 1, 1000, room))
    room -= table.colspan
    table.next = table.cell + table.colspan
    for (let at = table.cell; at < table.next; at++) table.reach[at] = table.row + table.rowspan - 1
  }
  const parser = newParser({
    skip: HIDDEN,
    onopentagname(name) {
      if (name === 'pre') pre++
      if (name === 'sup' && !raised++) raisedFrom = out.length
      if (STRUCK.has(name) && !struck++) struckFrom = out.length
      addBreaks(name)
      if (name === 'br') breaks = Math.min(breaks + 1, 2)
      if (name === 'table') tables.push(newTable())
      const table = tables.at(-1)
      // No cell spans rows of the next part of the table, whatever it says.
      if (table && ['thead', 'tbody', 'tfoot'].includes(name)) table.reach = []
      if (name === 'tr' && table) Object.assign(table, { row: table.row + 1, next: 0, written: 0 })
      if (name === 'td' || name === 'th') beginCell(table)
    },
    onattribute(name, value) {
      const table = tables.at(-1)
      if (table && (name === 'rowspan' || name === 'colspan')) spanCell(table, name, value)
    },
    ontext(text) {
      write(pre ? text : text.replace(/\s+/g, ' '))
    },
    onclosetag(name) {
      if (name === 'pre') pre--
      if (name === 'table') tables.pop()
      // Only now is all of the raised text known: the "1" of "[1]" may come alone.
      if (name === 'sup' && !--raised) out.push(superscript(out.splice(raisedFrom).join('')))
      if (STRUCK.has(name) && !--struck)
        out.push(
          out
            .splice(struckFrom)
            .join('')
            .replace(/\S(.*\S)?/s, '~~$&~~'),
        )
      addBreaks(name)
    },
  })
  parser.end(source)
  return out.join('').trim()
}

export const readHTML = (source: string, name: string): ReadResult => {
  const text = stripHtmlToText(source)
  return { text: `[HTML — ${name}]${text ? `\n\n${text}` : ' (sem texto legível)'}` }
}
