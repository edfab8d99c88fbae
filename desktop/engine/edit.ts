import { failure } from './failure'
import { readWhole } from './project'

const MARK = '\ufeff'

const withEnds = (text: string, end: string) => text.replaceAll(/\r?\n/g, end)

/** A text with the line ends that all of another one has: models write simple ones, also where those of Windows stand. */
const withEndsOf = (raw: string, text: string) => {
  const [end, ...others] = raw.match(/\r?\n/g) ?? []
  // The last one says little: some programs put a simple one where a file had none.
  const isOne = others.slice(0, -1).every(other => other === end)
  return end && isOne ? withEnds(text, end) : text
}

/** A whole new text in the form of the one that it replaces: with its line ends, and the mark that it may begin with. */
export const inFormOf = (raw: string, text: string) => {
  const mark = raw.startsWith(MARK) && !text.startsWith(MARK) ? MARK : ''
  return mark + withEndsOf(raw, text)
}

/** Lines times letters that are compared for one edit: more would hold up the window. */
const MOST = 200_000_000

/** Where lines stand in a text, also for a model that forgot blanks at their ends, or the same ones before them all. */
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

/** Whole new lines as far in as those that they stand among. */
export const movedIn = (text: string, blanks: string) => text.replaceAll(/^(?=.*\S)/gm, blanks)

/** The one piece of a text that a model means which forgot blanks, and what takes its place, with these blanks. */
const nearly = (before: string, oldText: string, newText: string): [string, string] | undefined => {
  const end = oldText.match(/\r?\n$/)?.[0] ?? ''
  const wanted = oldText.slice(0, oldText.length - end.length).split('\n')
  const lines = before.split('\n')
  const [place, ...others] = placesOf(wanted, lines)
  if (!place || others.length) return
  const piece = lines.slice(place.at, place.at + wanted.length).join('\n')
  return [end ? `${piece}\n` : piece.trimEnd(), movedIn(newText, place.blanks)]
}

/** The most letters beside a piece that are still shown with it: a packed file is one line. */
const BESIDE = 400

/** Both pieces as whole lines, as they stand between what is before and after them: people read no half ones. */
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

/** Why nothing is changed where a piece stands `n` times. */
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
 * What a file becomes by an edit, and which lines take the place of which. It fails where it isn't clear what to change: in one
 * place, or in `all`.
 */
export const edited = async (project: string, { filePath, oldText, newText }: Edit, all = false) => {
  if (!oldText) throw new Error('oldText vazio.')
  const before = await readWhole(project, filePath)
  const exact = [oldText, withEnds(oldText, '\r\n')].find(piece => before.includes(piece))
  // Lines that are there tell how theirs end, also in a file where others end differently.
  const formed = withEndsOf(exact?.includes('\n') ? exact : before, newText)
  const [old, next] = exact ? [exact, formed] : (nearly(before, oldText, formed) ?? [oldText, formed])
  const parts = before.split(old)
  const n = parts.length - 1
  if (!n || (n > 1 && !all)) throw unclear(filePath, n)
  const [was, is] = n > 1 ? [old, next] : wholeLines([old, next], parts[0], parts[1])
  return { before, text: parts.join(next), old: was, next: is }
}
