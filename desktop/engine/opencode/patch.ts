import { existsSync, lstatSync } from 'node:fs'
import { resolve } from 'node:path'
import { inFormOf, movedIn, placesOf, unclear } from '../edit'
import { BROKEN, failure } from '../failure'
import { readWhole } from '../project'
import type { Change, Plan } from '../writing'

/** The part of a patch for one file. */
interface Part {
  kind: 'Add' | 'Update' | 'Delete'
  filePath: string
  movesTo?: string
  /** The lines in the patch, with their signs. */
  lines: string[]
}

/** Follows a piece with which the file ends. */
const AT_END = '*** End of File'

/** Parses a patch in the format that some models have learned. */
export const partsOf = (patch: string) => {
  const parts: Part[] = []
  for (const line of [...patch.split(/\r?\n/), '***']) {
    const part = parts.at(-1)
    // Blank lines before the next piece only separate the pieces.
    if (/^(\*\*\*|@@)/.test(line)) while (part?.lines.at(-1) === '') part.lines.pop()
    if (line.startsWith('*** End Patch')) break
    const [, kind, name] = line.match(/^\*\*\* (Add|Update|Delete) File:(.*)$/s) ?? []
    const [, moved] = line.match(/^\*\*\* Move to:(.*)$/s) ?? []
    if (kind) parts.push({ kind: kind as Part['kind'], filePath: name.trim(), lines: [] })
    else if (moved && part) part.movesTo = moved.trim()
    else if (!line.startsWith('***') || (line.startsWith(AT_END) && part?.kind === 'Update')) part?.lines.push(line)
  }
  return parts
}

/** Splits a part into its pieces. `below` is the line in the file after which a piece comes, if the patch names one. */
const piecesOf = ({ lines }: Part) => {
  const pieces: { below: string; lines: string[]; isLast?: boolean }[] = [{ below: '', lines: [] }]
  for (const line of lines) {
    if (line.startsWith(AT_END)) pieces.at(-1)!.isLast = true
    else if (line.startsWith('@@')) pieces.push({ below: line.replace(/^@@(.*@@)?/, '').trim(), lines: [] })
    else pieces.at(-1)!.lines.push(line)
  }
  return pieces
}

/** A line without a sign is an unchanged one: models forget the blank, especially on empty lines. */
const signOf = (line: string) => (/^[+-]/.test(line) ? line[0] : ' ')
const textOf = (line: string) => line.replace(/^[ +-]/, '')

const whole = (lines: string[]) => lines.map(line => `${line}\n`).join('')

/** Applies a part to the text of its file. Throws if a piece is missing, or found more than once without a line above it. */
const updated = (before: string, part: Part) => {
  const now = before.replace(/^\ufeff/, '').split('\n')
  const changed: Change['pieces'] = []
  let from = 0
  for (const { below, lines, isLast } of piecesOf(part)) {
    const [head] = below ? placesOf([below], now.slice(from)) : []
    if (head) from += head.at
    if (!lines.length) continue
    const there = lines.filter(line => signOf(line) !== '+').map(textOf)
    const end = now.length - (now.at(-1) ? 0 : 1)
    const found = there.length ? placesOf(there, now.slice(from)) : [{ at: head ? 1 : end - from, blanks: '' }]
    const last = isLast && found.find(({ at }) => from + at + there.length >= end)
    const [place, ...others] = last ? [last] : found
    if (!place || (others.length && !head)) throw unclear(part.filePath, found.length)
    from += place.at
    let at = from
    const next = lines.flatMap(line => {
      if (signOf(line) === '+') return movedIn(textOf(line), place.blanks)
      const kept = now[at++]
      return signOf(line) === '-' ? [] : kept
    })
    changed.push([whole(now.splice(from, there.length, ...next)), whole(next)])
    from += next.length
  }
  return { after: inFormOf(before, now.join('\n')), pieces: changed }
}

export const newPatch =
  (patch: string): Plan =>
  async project => {
    const parts = partsOf(patch)
    if (!parts.length) throw failure(BROKEN, 'O patch não diz que arquivo muda, e nada foi feito.')
    /** The new texts, since a patch may change a file more than once. */
    const made = new Map<string, string>()
    const changes: Change[] = []
    for (const part of parts) {
      const { kind, filePath, movesTo, lines } = part
      const place = resolve(project, filePath)
      const target = kind === 'Add' ? place : movesTo && resolve(project, movesTo)
      if (target && existsSync(target)) {
        throw failure(BROKEN, `${movesTo ?? filePath} já existe, e nada foi feito. Mude-o com "Update File".`)
      }
      if (kind === 'Add') {
        const after = whole(lines.map(textOf))
        changes.push({ filePath, before: '', after, pieces: [['', after]] })
        continue
      }
      if ((kind === 'Delete' || movesTo) && lstatSync(place, { throwIfNoEntry: false })?.isSymbolicLink()) {
        throw failure(
          BROKEN,
          `${filePath} é um link, e nada foi feito: o arquivo a que ele leva iria junto. Use um comando.`,
        )
      }
      const before = made.get(place) ?? (await readWhole(project, filePath))
      if (kind === 'Delete') changes.push({ filePath, before, after: null, pieces: [[before, '']] })
      else {
        const { after, pieces } = updated(before, part)
        made.set(place, after)
        changes.push({ filePath, before, after, movesTo, pieces })
      }
    }
    return changes
  }
