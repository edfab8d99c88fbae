/** What stands around a file's lines, and is given back to it when it is written. */
export interface LineForm {
  /** The mark that some programs put before a text in UTF-8. */
  mark: string
  /** What ends each line. */
  end: string
}

/** Takes a file's text apart. Where lines end in different ways, each one keeps what differs as a part of itself. */
export const linesOf = (raw: string): LineForm & { lines: string[] } => {
  const mark = raw.startsWith('\ufeff') ? '\ufeff' : ''
  const text = raw.slice(mark.length)
  const count = (end: string) => text.split(end).length - 1
  const all = count('\r\n')
  const end = all && count('\r') === all && count('\n') === all ? '\r\n' : '\n'
  return { mark, end, lines: text.split(end) }
}

/** The file's text again, from its lines with a line feed between them. */
export const rawOf = ({ mark, end }: LineForm, text: string) =>
  mark + (end === '\n' ? text : text.replaceAll('\n', end))
