import { existsSync } from 'node:fs'
import { mkdir, rename, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { newLine } from '../../common/line'
import { type Edit, edited, inFormOf } from './edit'
import { failure } from './failure'
import { placeIn, presentText, writeWhole } from './project'

/** What an agent has last read or written of each file as a whole, by the files' places. */
export type Known = Map<string, string>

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

/** An agent has read a file. What it got of a longer one is never all that this holds. */
export const hasRead = (known: Known, place: string, text: string) => known.set(place, plain(text))

const otherThan = (filePath: string) =>
  failure(
    { text: 'O agente não tinha lido o arquivo como ele está agora.' },
    `${filePath} já existe e não é como você o leu, ou você não o leu inteiro. Nada foi feito. Leia-o de novo e refaça a mudança a partir do que ele diz agora; num arquivo longo, troque só o trecho.`,
  )

/** What an agent would change now. It fails where a file isn't what the agent has in mind. */
export const changesOf = async (project: string, known: Known, plan: Plan) => {
  const changes = await plan(project)
  for (const { filePath, before, after, isWhole } of changes) {
    const read = known.get(placeIn(project, filePath))
    if (!before || read === plain(before)) continue
    // What nobody has looked into may go, but not what has changed since.
    if (isWhole || (after === null && read !== undefined)) throw otherThan(filePath)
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
  const isKnown = !before || known.get(place) === plain(before)
  await writeWhole(project, filePath, after, check)
  if (movesTo) {
    await mkdir(dirname(target), { recursive: true })
    await rename(place, target)
  }
  if (isKnown) known.set(target, plain(after))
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
