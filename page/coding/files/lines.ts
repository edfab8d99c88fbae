/** The parts of a file's text that the editor leaves out, and that are restored when the file is saved. */
export interface LineForm {
  /** The byte order mark; empty if the file has none. */
  mark: string
  /** The line ending. */
  end: string
}

/** Splits a file's text into lines. If the line endings are mixed, the lines keep their carriage returns. */
export const linesOf = (raw: string): LineForm & { lines: string[] } => {
  const mark = raw.startsWith('\ufeff') ? '\ufeff' : ''
  const text = raw.slice(mark.length)
  const count = (end: string) => text.split(end).length - 1
  const pairs = count('\r\n')
  const end = pairs && count('\r') === pairs && count('\n') === pairs ? '\r\n' : '\n'
  return { mark, end, lines: text.split(end) }
}

/** The text for the file, from the editor's text with its line feeds. */
export const rawOf = ({ mark, end }: LineForm, text: string) =>
  mark + (end === '\n' ? text : text.replaceAll('\n', end))
