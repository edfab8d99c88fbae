import { existsSync } from 'node:fs'
import { mkdir, rename, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { newLine } from '../../common/line'
import { type Edit, edited, inFormOf } from './edit'
import { failure } from './failure'
import { placeIn, presentText, readWhole, writeWhole } from './project'

/** A file as it was when an agent last read or wrote it. */
interface Seen {
  text: string
  /** True if the agent has read only a part of the text. */
  isPart: boolean
}

/** The files that an agent has read or written, by their paths without links. */
export type Known = Map<string, Seen>

/** The change of a file, and the text on which it is based. */
export interface Change {
  filePath: string
  /** The text before the change; empty if there is no file. */
  before: string
  /** Null if the file is deleted. */
  after: string | null
  /** The new path, if the file is moved. */
  movesTo?: string
  /** True if the agent sent the whole new text. An edit also quotes the old one, and so proves that the agent knows it. */
  isWhole?: boolean
  /** The replaced and the new pieces, for the diff that people read. */
  pieces: [old: string, next: string][]
}

/** Works out an agent's changes from the files as they are at that moment. */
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

/** A text without the differences that agents don't see, such as its line ends. */
export const plain = (text: string) =>
  text
    .replace(/^\ufeff/, '')
    .replaceAll(/\r\n?/g, '\n')
    .trimEnd()

/** Notes that an agent has read a file, or a part of it. */
export const hasRead = async (project: string, known: Known, filePath: string, shown: string) => {
  // A file that can't be read as a whole can't be changed by agents either.
  const text = await readWhole(project, filePath).then(plain, () => null)
  if (text === null) return
  const place = placeIn(project, filePath)
  const isPart = plain(shown) !== text
  // If the agent knows the whole old text, a part of the new one doesn't show it what else has changed.
  if (!isPart || known.get(place)?.isPart !== false) known.set(place, { text, isPart })
}

const otherThan = (filePath: string) =>
  failure(
    { text: 'O agente não tinha lido o arquivo como ele está agora.' },
    `${filePath} já existe e não é como você o leu, ou você não o leu inteiro. Nada foi feito. Leia-o de novo e refaça a mudança a partir do que ele diz agora; num arquivo longo, troque só o trecho.`,
  )

/** Works out an agent's changes. Throws if a file isn't as the agent has last read it. */
export const changesOf = async (project: string, known: Known, plan: Plan) => {
  const changes = await plan(project)
  for (const { filePath, before, after, isWhole } of changes) {
    const seen = known.get(placeIn(project, filePath))
    if (!before || (seen?.text === plain(before) && !(isWhole && seen.isPart))) continue
    // An agent may delete a file that it has never read, but not one that has changed since it was read.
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

/** Queues all changes to projects, by agents and by people. */
export const inOrder = newLine()

/**
 * Makes an agent's changes, and resolves to them. All of its tools write files with this: they may run at the same time, and each
 * has to see the changes of the one before.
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
