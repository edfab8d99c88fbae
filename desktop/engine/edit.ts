import { failure } from './failure'
import { readWhole } from './project'

const MARK = '\ufeff'

const withEnds = (text: string, end: string) => text.replaceAll(/\r?\n/g, end)

/** Gives `text` the line ends of `raw` if those are all the same: models write "\n" even where a file has "\r\n". */
const withEndsOf = (raw: string, text: string) => {
  const [end, ...others] = raw.match(/\r?\n/g) ?? []
  // The last line end doesn't count: some programs add "\n" to a file that ended without one.
  const isOne = others.slice(0, -1).every(other => other === end)
  return end && isOne ? withEnds(text, end) : text
}

/** Gives a whole new text the line ends and the byte order mark of the one that it replaces. */
export const inFormOf = (raw: string, text: string) => {
  const mark = raw.startsWith(MARK) && !text.startsWith(MARK) ? MARK : ''
  return mark + withEndsOf(raw, text)
}

/** The limit of lines times characters that are compared for one edit: more would block the program. */
const MOST = 200_000_000

/** Finds lines in a text, even if the model forgot blanks at their ends, or the same indentation in all of them. */
export const placesOf = (wanted: string[], lines: string[]) => {
  const [sought, trimmed] = [wanted, lines].map(all => all.map(line => line.trimEnd()))
  const first = sought.findIndex(Boolean)
  const found: { at: number; blanks: string }[] = []
  if (first < 0 || lines.length * wanted.join('\n').length > MOST) return found
  for (let at = 0; at + sought.length <= lines.length; at++) {
    if (!trimmed[at + first].endsWith(sought[first])) continue
    const blanks = trimmed[at + first].slice(0, -sought[first].length)
    const isIt = /^[ \t]*$/.test(blanks) && sought.every((line, n) => trimmed[at + n] === (line && blanks + line))
    if (isIt) found.push({ at, blanks })
  }
  return found
}

/** Indents all lines except for blank ones. */
export const movedIn = (text: string, blanks: string) => text.replaceAll(/^(?=.*\S)/gm, blanks)

/** Finds the one piece that a model means if it forgot blanks, and indents the new text like it. Undefined if unclear. */
const nearly = (before: string, oldText: string, newText: string): [string, string] | undefined => {
  const end = oldText.match(/\r?\n$/)?.[0] ?? ''
  const wanted = oldText.slice(0, oldText.length - end.length).split('\n')
  const lines = before.split('\n')
  const [place, ...others] = placesOf(wanted, lines)
  if (!place || others.length) return
  const piece = lines.slice(place.at, place.at + wanted.length).join('\n')
  return [end ? `${piece}\n` : piece.trimEnd(), movedIn(newText, place.blanks)]
}

/** How many characters beside a piece are still shown with it. A minified file is a single line. */
const BESIDE = 400

/** Extends both pieces to whole lines, as people read them, by the text around the piece. */
const wholeLines = (pieces: string[], before: string, after: string) => {
  const head = before.slice(before.lastIndexOf('\n') + 1)
  const tail = pieces.every(piece => piece.endsWith('\n')) ? '' : (after.match(/^[^\r\n]*/)?.[0] ?? '')
  return head.length + tail.length > BESIDE ? pieces : pieces.map(piece => head + piece + tail)
}

export interface Edit {
  filePath: string
  oldText: string
  newText: string
}

/** The error for an edit whose old text occurs `n` times. */
export const unclear = (filePath: string, n: number) =>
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
 * or if it occurs more than once without `all`.
 */
export const edited = async (project: string, { filePath, oldText, newText }: Edit, all = false) => {
  if (!oldText) throw new Error('oldText vazio.')
  const before = await readWhole(project, filePath)
  const exact = [oldText, withEnds(oldText, '\r\n')].find(piece => before.includes(piece))
  // The new text gets the line ends of the replaced lines, also if those of the file are mixed.
  const formed = withEndsOf(exact?.includes('\n') ? exact : before, newText)
  const [old, next] = exact ? [exact, formed] : (nearly(before, oldText, formed) ?? [oldText, formed])
  const parts = before.split(old)
  const n = parts.length - 1
  if (!n || (n > 1 && !all)) throw unclear(filePath, n)
  const [was, is] = n > 1 ? [old, next] : wholeLines([old, next], parts[0], parts[1])
  return { before, text: parts.join(next), old: was, next: is }
}
