import { existsSync, lstatSync } from 'node:fs'
import { resolve } from 'node:path'
import { findLines, indentText, matchError, withFormatOf } from '../edit'
import { failure, INVALID_CALL } from '../failure'
import type { FileChange, Plan } from '../file-changes'
import { readWholeFile } from '../project'

/** The part of a patch for one file. */
interface FilePatch {
  kind: 'Add' | 'Update' | 'Delete'
  filePath: string
  movesTo?: string
  /** The lines in the patch, with their signs. */
  lines: string[]
}

/** Follows a piece with which the file ends. */
const END_OF_FILE = '*** End of File'

/** Parses a patch in the format that some models have learned. */
export const parsePatch = (patch: string) => {
  const parts: FilePatch[] = []
  for (const line of [...patch.split(/\r?\n/), '***']) {
    const part = parts.at(-1)
    // Blank lines before the next piece only separate the pieces.
    if (/^(\*\*\*|@@)/.test(line)) while (part?.lines.at(-1) === '') part.lines.pop()
    if (line.startsWith('*** End Patch')) break
    const [, kind, name] = line.match(/^\*\*\* (Add|Update|Delete) File:(.*)$/s) ?? []
    const [, moved] = line.match(/^\*\*\* Move to:(.*)$/s) ?? []
    if (kind) parts.push({ kind: kind as FilePatch['kind'], filePath: name.trim(), lines: [] })
    else if (moved && part) part.movesTo = moved.trim()
    else if (!line.startsWith('***') || (line.startsWith(END_OF_FILE) && part?.kind === 'Update'))
      part?.lines.push(line)
  }
  return parts
}

/** Splits a part into its pieces. `below` is the line in the file after which a piece comes, if the patch names one. */
const piecesOf = ({ lines }: FilePatch) => {
  const pieces: { below: string; lines: string[]; isLast?: boolean }[] = [{ below: '', lines: [] }]
  for (const line of lines) {
    if (line.startsWith(END_OF_FILE)) pieces.at(-1)!.isLast = true
    else if (line.startsWith('@@')) pieces.push({ below: line.replace(/^@@(.*@@)?/, '').trim(), lines: [] })
    else pieces.at(-1)!.lines.push(line)
  }
  return pieces
}

/** A line without a sign is an unchanged one: models forget the blank, especially on empty lines. */
const signOf = (line: string) => (/^[+-]/.test(line) ? line[0] : ' ')
const textOf = (line: string) => line.replace(/^[ +-]/, '')

const joinLines = (lines: string[]) => lines.map(line => `${line}\n`).join('')

/**
 * Applies a part to the text of its file. Throws if a piece is missing, or if it is found more than once and the patch names no
 * line above it.
 */
const applyFilePatch = (before: string, part: FilePatch) => {
  const newLines = before.replace(/^\ufeff/, '').split('\n')
  const pieces: FileChange['pieces'] = []
  let from = 0
  for (const { below, lines, isLast } of piecesOf(part)) {
    const [anchor] = below ? findLines([below], newLines.slice(from)) : []
    if (anchor) from += anchor.at
    if (!lines.length) continue
    const oldLines = lines.filter(line => signOf(line) !== '+').map(textOf)
    const end = newLines.length - (newLines.at(-1) ? 0 : 1)
    const found = oldLines.length
      ? findLines(oldLines, newLines.slice(from))
      : [{ at: anchor ? 1 : end - from, blanks: '' }]
    const last = isLast && found.find(({ at }) => from + at + oldLines.length >= end)
    const [match, ...others] = last ? [last] : found
    if (!match || (others.length && !anchor)) throw matchError(part.filePath, found.length)
    from += match.at
    let at = from
    const replacement = lines.flatMap(line => {
      if (signOf(line) === '+') return indentText(textOf(line), match.blanks)
      const kept = newLines[at++]
      return signOf(line) === '-' ? [] : kept
    })
    pieces.push([joinLines(newLines.splice(from, oldLines.length, ...replacement)), joinLines(replacement)])
    from += replacement.length
  }
  return { after: withFormatOf(before, newLines.join('\n')), pieces }
}

export const planPatch =
  (patch: string): Plan =>
  async project => {
    const parts = parsePatch(patch)
    if (!parts.length) throw failure(INVALID_CALL, 'O patch não diz que arquivo muda, e nada foi feito.')
    /** The new texts, since a patch may change a file more than once. */
    const newTexts = new Map<string, string>()
    const changes: FileChange[] = []
    for (const part of parts) {
      const { kind, filePath, movesTo, lines } = part
      const path = resolve(project, filePath)
      const target = kind === 'Add' ? path : movesTo && resolve(project, movesTo)
      if (target && existsSync(target)) {
        throw failure(INVALID_CALL, `${movesTo ?? filePath} já existe, e nada foi feito. Mude-o com "Update File".`)
      }
      if (kind === 'Add') {
        const after = joinLines(lines.map(textOf))
        changes.push({ filePath, before: '', after, pieces: [['', after]] })
        continue
      }
      if ((kind === 'Delete' || movesTo) && lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()) {
        throw failure(
          INVALID_CALL,
          `${filePath} é um link, e nada foi feito: o arquivo a que ele leva iria junto. Use um comando.`,
        )
      }
      const before = newTexts.get(path) ?? (await readWholeFile(project, filePath))
      if (kind === 'Delete') changes.push({ filePath, before, after: null, pieces: [[before, '']] })
      else {
        const { after, pieces } = applyFilePatch(before, part)
        newTexts.set(path, after)
        changes.push({ filePath, before, after, movesTo, pieces })
      }
    }
    return changes
  }
