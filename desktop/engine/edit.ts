import type { ProjectFile } from '../../common/coding'
import { failure } from './failure'
import { readWhole } from './project'

/** Files with the line ends of Windows have them also where a model writes simple ones. */
const withLineEnds = (text: string) => text.replaceAll(/\r?\n/g, '\r\n')

/** A text with the line ends that all of a file has: models write simple ones, also where those of Windows stand. */
export const inFormOf = ({ raw, readOnly }: ProjectFile, text: string) => {
  const [end, ...others] = raw.match(/\r?\n/g) ?? []
  // The last one says little: some programs put a simple one where a file had none.
  const isOne = others.slice(0, -1).every(other => other === end)
  return end && isOne && readOnly !== 'binary' ? text.replaceAll(/\r?\n/g, end) : text
}

/** Lines times letters that are compared for one edit: more would hold up the window. */
const MOST = 200_000_000

/**
 * The one piece of a text that a model means which forgot blanks at the ends of lines, or the same ones before them all, and what
 * takes its place, with these blanks.
 */
const nearly = (before: string, oldText: string, newText: string): [string, string] | undefined => {
  const end = oldText.match(/\r?\n$/)?.[0] ?? ''
  const wanted = oldText
    .slice(0, oldText.length - end.length)
    .split('\n')
    .map(line => line.trimEnd())
  const lines = before.split('\n')
  const first = wanted.findIndex(Boolean)
  if (first < 0 || lines.length * oldText.length > MOST) return
  const trimmed = lines.map(line => line.trimEnd())
  const found: { at: number; blanks: string }[] = []
  for (let at = 0; at + wanted.length <= lines.length; at++) {
    if (!trimmed[at + first].endsWith(wanted[first])) continue
    const blanks = trimmed[at + first].slice(0, -wanted[first].length)
    const isIt = !blanks.trim() && wanted.every((line, n) => trimmed[at + n] === (line && blanks + line))
    if (isIt) found.push({ at, blanks })
  }
  if (found.length !== 1) return
  const [{ at, blanks }] = found
  const piece = lines.slice(at, at + wanted.length).join('\n')
  return [end ? `${piece}\n` : piece.trimEnd(), newText.replaceAll(/^(?=.*\S)/gm, blanks)]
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

/**
 * What a file becomes by an edit, and which lines take the place of which. It fails where it isn't clear what to change: in one
 * place, or in `all`.
 */
export const edited = async (project: string, { filePath, oldText, newText }: Edit, all = false) => {
  if (!oldText) throw new Error('oldText vazio.')
  const before = await readWhole(project, filePath)
  const isWindows = !before.includes(oldText) && before.includes('\r\n')
  const given = isWindows ? [oldText, newText].map(withLineEnds) : [oldText, newText]
  const [old, next] = before.includes(given[0]) ? given : (nearly(before, given[0], given[1]) ?? given)
  const parts = before.split(old)
  const n = parts.length - 1
  if (!n) {
    throw failure(
      { text: 'O trecho a trocar não está no arquivo.' },
      `Trecho não encontrado em ${filePath} — releia o arquivo e copie o texto exato.`,
    )
  }
  if (n > 1 && !all) {
    throw failure(
      { text: 'O trecho a trocar aparece {n} vezes no arquivo.', values: { n } },
      `Trecho aparece ${n} vezes em ${filePath} — inclua mais contexto para ficar único.`,
    )
  }
  const [was, is] = n > 1 ? [old, next] : wholeLines([old, next], parts[0], parts[1])
  return { text: parts.join(next), old: was, next: is }
}
