import { failure } from './failure'
import { readWholeFile } from './project'

const BYTE_ORDER_MARK = '\ufeff'

const withLineEnds = (text: string, end: string) => text.replaceAll(/\r?\n/g, end)

/** Gives `text` the line ends of `raw` if those are all the same: models write "\n" even where a file has "\r\n". */
const withLineEndsOf = (raw: string, text: string) => {
  const [end, ...others] = raw.match(/\r?\n/g) ?? []
  // The last line end doesn't count: some programs add "\n" to a file that ended without one.
  const isUniform = others.slice(0, -1).every(other => other === end)
  return end && isUniform ? withLineEnds(text, end) : text
}

/** Gives a whole new text the line ends and the byte order mark of the one that it replaces. */
export const withFormatOf = (raw: string, text: string) => {
  const mark = raw.startsWith(BYTE_ORDER_MARK) && !text.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : ''
  return mark + withLineEndsOf(raw, text)
}

/** The limit of lines times characters that are compared for one edit: more would block the program. */
const MAX_COMPARED = 200_000_000

/** Finds lines in a text, even if the model forgot blanks at their ends, or the same indentation in all of them. */
export const findLines = (wanted: string[], lines: string[]) => {
  const [sought, trimmed] = [wanted, lines].map(list => list.map(line => line.trimEnd()))
  const first = sought.findIndex(Boolean)
  const found: { at: number; blanks: string }[] = []
  if (first < 0 || lines.length * wanted.join('\n').length > MAX_COMPARED) return found
  for (let at = 0; at + sought.length <= lines.length; at++) {
    if (!trimmed[at + first].endsWith(sought[first])) continue
    const blanks = trimmed[at + first].slice(0, -sought[first].length)
    const isMatch = /^[ \t]*$/.test(blanks) && sought.every((line, n) => trimmed[at + n] === (line && blanks + line))
    if (isMatch) found.push({ at, blanks })
  }
  return found
}

/** Indents all lines except for blank ones. */
export const indentText = (text: string, blanks: string) => text.replaceAll(/^(?=.*\S)/gm, blanks)

/** Finds the one piece that a model means if it forgot blanks, and indents the new text like it. Undefined if unclear. */
const matchLoosely = (before: string, oldText: string, newText: string): [string, string] | undefined => {
  const end = oldText.match(/\r?\n$/)?.[0] ?? ''
  const wanted = oldText.slice(0, oldText.length - end.length).split('\n')
  const lines = before.split('\n')
  const [match, ...others] = findLines(wanted, lines)
  if (!match || others.length) return
  const piece = lines.slice(match.at, match.at + wanted.length).join('\n')
  return [end ? `${piece}\n` : piece.trimEnd(), indentText(newText, match.blanks)]
}

/** How many characters beside a piece are still shown with it. A minified file is a single line. */
const MAX_BESIDE_CHARS = 400

/** Extends both pieces to whole lines, as people read them, by the text around the piece. */
const extendToLines = (pieces: string[], before: string, after: string) => {
  const head = before.slice(before.lastIndexOf('\n') + 1)
  const tail = pieces.every(piece => piece.endsWith('\n')) ? '' : (after.match(/^[^\r\n]*/)?.[0] ?? '')
  return head.length + tail.length > MAX_BESIDE_CHARS ? pieces : pieces.map(piece => head + piece + tail)
}

export interface Edit {
  filePath: string
  oldText: string
  newText: string
}

/** The error for an edit whose old text occurs `n` times. */
export const matchError = (filePath: string, n: number) =>
  n
    ? failure(
        { text: 'O trecho a trocar aparece {n} vezes no arquivo.', values: { n } },
        `Trecho aparece ${n} vezes em ${filePath} — inclua mais contexto para ficar único.`,
      )
    : failure(
        { text: 'O trecho a trocar não está no arquivo.' },
        `Trecho não encontrado em ${filePath} — releia o arquivo e copie o texto exato.`,
      )

/**
 * Applies an edit to the text of a file. `old` and `next` are the replaced and the new lines. Throws if the old text is missing,
 * or if it occurs more than once without `replaceAll`.
 */
export const editResult = async (project: string, { filePath, oldText, newText }: Edit, replaceAll = false) => {
  if (!oldText) throw new Error('oldText vazio.')
  const before = await readWholeFile(project, filePath)
  const exact = [oldText, withLineEnds(oldText, '\r\n')].find(piece => before.includes(piece))
  // The new text gets the line ends of the replaced lines, also if those of the file are mixed.
  const formatted = withLineEndsOf(exact?.includes('\n') ? exact : before, newText)
  const [old, next] = exact ? [exact, formatted] : (matchLoosely(before, oldText, formatted) ?? [oldText, formatted])
  const parts = before.split(old)
  const n = parts.length - 1
  if (!n || (n > 1 && !replaceAll)) throw matchError(filePath, n)
  const [oldLines, newLines] = n > 1 ? [old, next] : extendToLines([old, next], parts[0], parts[1])
  return { before, text: parts.join(next), old: oldLines, next: newLines }
}
