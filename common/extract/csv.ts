import { formatNumber, type ReadResult } from './document'

const MAX_TEXT = 15_000

/** The end of each record. Line breaks within quotes belong to a value. */
const recordEnds = (text: string, quotes = true): number[] => {
  const ends: number[] = []
  let quoted = false
  for (let at = 0; at < text.length; at++) {
    const code = text.charCodeAt(at)
    // Quotes count only at the edge of a value: 15" is a size.
    if (code === 34) quoted = !quoted && quotes && (!at || ';,\t|\n"'.includes(text[at - 1]))
    else if (code === 10 && !quoted) ends.push(at)
  }
  if (quoted) return recordEnds(text, false)
  if (ends.at(-1) !== text.length - 1) ends.push(text.length)
  return ends
}

/** The number of columns, by the separator that occurs most often in the line. */
const countColumns = (line: string) => {
  const bare = line.replace(/"[^"]*"/g, '')
  return 1 + Math.max(...[';', ',', '\t', '|'].map(separator => bare.split(separator).length - 1))
}

export const readCSV = (source: string): ReadResult => {
  // Some exports begin with a line that only names the separator.
  const text = source.replace(/\r\n?/g, '\n').replace(/^sep=.\n/i, '')
  let start = 0
  let header = ''
  let rows = 0
  let kept = 0
  let end = 0
  for (const stop of recordEnds(text)) {
    if (text.slice(start, stop).trim()) {
      header ||= text.slice(start, stop)
      rows++
      if (stop <= MAX_TEXT) {
        kept = rows
        end = stop
      }
    }
    start = stop + 1
  }
  const head = `[CSV — ${rows} linhas, ${countColumns(header)} colunas]\nCabeçalho: ${header.slice(0, MAX_TEXT)}\n\n`
  if (kept === rows) return { text: head + text.slice(0, MAX_TEXT) }
  return {
    text: `${head}${text.slice(0, end || MAX_TEXT)}\n[... ${formatNumber(rows - kept)} de ${formatNumber(rows)} linhas omitidas]`,
    reason: 'partial',
  }
}
