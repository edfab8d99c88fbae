import { existsSync } from 'node:fs'
import { mkdir, rename, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { newLine } from '../../common/line'
import { type Edit, edited, inFormOf } from './edit'
import { failure } from './failure'
import { placeIn, presentText, readWhole, writeWhole } from './project'

/** A file as it was when an agent last looked into it or wrote there. */
interface Seen {
  text: string
  /** The agent got only a part of that. */
  isPart: boolean
}

/** What an agent has seen of the files, by their places. */
export type Known = Map<string, Seen>

/** What becomes of a file, and of what that was made. */
export interface Change {
  filePath: string
  /** What the file holds; empty where there is none. */
  before: string
  /** Null for a file that goes. */
  after: string | null
  /** Its new name, if it gets one. */
  movesTo?: string
  /** It says nothing of what it replaces, as an edit does. */
  isWhole?: boolean
  /** What people read: each piece that goes, with the one in its place. */
  pieces: [old: string, next: string][]
}

/** What an agent wants, as it would be done with the files of this moment. */
export type Plan = (project: string) => Promise<Change[]>

export const newWhole =
  (filePath: string, content: string): Plan =>
  async project => {
    const before = await presentText(project, filePath)
    const after = inFormOf(before, content)
    return [{ filePath, before, after, isWhole: true, pieces: [[before, after]] }]
  }

export const newPiece =
  (edit: Edit, all?: boolean): Plan =>
  async project => {
    const { before, text, old, next } = await edited(project, edit, all)
    return [{ filePath: edit.filePath, before, after: text, pieces: [all ? [before, text] : [old, next]] }]
  }

/** A text as agents read it, whatever ends its lines. */
export const plain = (text: string) =>
  text
    .replace(/^\ufeff/, '')
    .replaceAll(/\r\n?/g, '\n')
    .trimEnd()

/** An agent was shown a file, or a part of it. */
export const hasRead = async (project: string, known: Known, filePath: string, shown: string) => {
  // What can't be read as a whole, no agent can write anew or delete.
  const text = await readWhole(project, filePath).then(plain, () => null)
  if (text === null) return
  const place = placeIn(project, filePath)
  const isPart = plain(shown) !== text
  // Of a file that it had as a whole, a part doesn't tell what else has changed.
  if (!isPart || known.get(place)?.isPart !== false) known.set(place, { text, isPart })
}

const otherThan = (filePath: string) =>
  failure(
    { text: 'O agente não tinha lido o arquivo como ele está agora.' },
    `${filePath} já existe e não é como você o leu, ou você não o leu inteiro. Nada foi feito. Leia-o de novo e refaça a mudança a partir do que ele diz agora; num arquivo longo, troque só o trecho.`,
  )

/** What an agent would change now. It fails where a file isn't what the agent has in mind. */
export const changesOf = async (project: string, known: Known, plan: Plan) => {
  const changes = await plan(project)
  for (const { filePath, before, after, isWhole } of changes) {
    const seen = known.get(placeIn(project, filePath))
    if (!before || (seen?.text === plain(before) && !(isWhole && seen.isPart))) continue
    // What nobody has looked into may go, but not what has changed since.
    if (isWhole || (after === null && seen)) throw otherThan(filePath)
  }
  return changes
}

const write = async (project: string, known: Known, { filePath, before, after, movesTo }: Change) => {
  const [place, target] = [filePath, movesTo ?? filePath].map(path => placeIn(project, path))
  const check = async () => {
    if ((await presentText(project, filePath)) !== before) throw otherThan(filePath)
    if (movesTo && existsSync(target)) throw otherThan(movesTo)
  }
  if (after === null) {
    await check()
    return rm(place)
  }
  const seen = before ? known.get(place) : { text: '', isPart: false }
  await writeWhole(project, filePath, after, check)
  if (movesTo) {
    await mkdir(dirname(target), { recursive: true })
    await rename(place, target)
  }
  if (seen) known.set(target, seen.text === plain(before) ? { ...seen, text: plain(after) } : seen)
}

/** Agents and people write to projects one after the other. */
export const inOrder = newLine()

/**
 * Does what an agent wants, and answers what that was. This is the only way in which its tools write: it may call some side by
 * side, and each finds what the one before has left.
 */
export const writeAll = (project: string, known: Known, plan: Plan) =>
  inOrder(async () => {
    const changes = await changesOf(project, known, plan)
    for (const [at, change] of changes.entries()) {
      await write(project, known, change).catch(error => {
        const done = changes.slice(0, at).map(({ filePath }) => filePath)
        if (at) error.message += ` O resto já foi feito: ${done.join(', ')}.`
        throw error
      })
    }
    return changes
  })
