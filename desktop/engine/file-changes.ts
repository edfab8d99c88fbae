import { existsSync } from 'node:fs'
import { mkdir, rename, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { newQueue } from '../../common/queue'
import { type Edit, editResult, withFormatOf } from './edit'
import { failure } from './failure'
import { absolutePathIn, readFileOrEmpty, readWholeFile, writeProjectFile } from './project'

/** A file as it was when an agent last read or wrote it. */
interface KnownFile {
  text: string
  /** True if the agent has read only a part of the text. */
  isPart: boolean
}

/** The files that an agent has read or written, by their paths without links. */
export type KnownFiles = Map<string, KnownFile>

/** The change of a file, and the text on which it is based. */
export interface FileChange {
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
export type Plan = (project: string) => Promise<FileChange[]>

export const planWrite =
  (filePath: string, content: string): Plan =>
  async project => {
    const before = await readFileOrEmpty(project, filePath)
    const after = withFormatOf(before, content)
    return [{ filePath, before, after, isWhole: true, pieces: [[before, after]] }]
  }

export const planEdit =
  (edit: Edit, replaceAll?: boolean): Plan =>
  async project => {
    const { before, text, old, next } = await editResult(project, edit, replaceAll)
    return [{ filePath: edit.filePath, before, after: text, pieces: [replaceAll ? [before, text] : [old, next]] }]
  }

/** A text without the differences that agents don't see, such as its line ends. */
export const normalizeText = (text: string) =>
  text
    .replace(/^\ufeff/, '')
    .replaceAll(/\r\n?/g, '\n')
    .trimEnd()

/** Notes that an agent has read a file, or a part of it. */
export const rememberRead = async (project: string, knownFiles: KnownFiles, filePath: string, shown: string) => {
  // A file that can't be read as a whole can't be changed by agents either.
  const text = await readWholeFile(project, filePath).then(normalizeText, () => null)
  if (text === null) return
  const path = absolutePathIn(project, filePath)
  const isPart = normalizeText(shown) !== text
  // If the agent knows the whole old text, a part of the new one doesn't show it what else has changed.
  if (!isPart || knownFiles.get(path)?.isPart !== false) knownFiles.set(path, { text, isPart })
}

const staleFileError = (filePath: string) =>
  failure(
    { text: 'O agente não tinha lido o arquivo como ele está agora.' },
    `${filePath} já existe e não é como você o leu, ou você não o leu inteiro. Nada foi feito. Leia-o de novo e refaça a mudança a partir do que ele diz agora; num arquivo longo, troque só o trecho.`,
  )

/**
 * Works out an agent's changes. Throws if one replaces or deletes a file that isn't as the agent has last read it. Edits of such
 * a file are allowed, since they quote the text that they replace.
 */
export const changesOf = async (project: string, knownFiles: KnownFiles, plan: Plan) => {
  const changes = await plan(project)
  for (const { filePath, before, after, isWhole } of changes) {
    const lastRead = knownFiles.get(absolutePathIn(project, filePath))
    if (!before || (lastRead?.text === normalizeText(before) && !(isWhole && lastRead.isPart))) continue
    // An agent may delete a file that it has never read, but not one that has changed since it was read.
    if (isWhole || (after === null && lastRead)) throw staleFileError(filePath)
  }
  return changes
}

const write = async (project: string, knownFiles: KnownFiles, { filePath, before, after, movesTo }: FileChange) => {
  const [source, target] = [filePath, movesTo ?? filePath].map(path => absolutePathIn(project, path))
  const check = async () => {
    if ((await readFileOrEmpty(project, filePath)) !== before) throw staleFileError(filePath)
    if (movesTo && existsSync(target)) throw staleFileError(movesTo)
  }
  if (after === null) {
    await check()
    return rm(source)
  }
  const lastRead = before ? knownFiles.get(source) : { text: '', isPart: false }
  await writeProjectFile(project, filePath, after, check)
  if (movesTo) {
    await mkdir(dirname(target), { recursive: true })
    await rename(source, target)
  }
  if (lastRead)
    knownFiles.set(
      target,
      lastRead.text === normalizeText(before) ? { ...lastRead, text: normalizeText(after) } : lastRead,
    )
}

/** Queues the changes that the tools of agents and the page's editor make to files. Commands don't wait for it. */
export const queueChange = newQueue()

/**
 * Makes an agent's changes, and resolves to them. All of its tools write files with this: they may run at the same time, and each
 * has to see the changes of the one before.
 */
export const applyChanges = (project: string, knownFiles: KnownFiles, plan: Plan) =>
  queueChange(async () => {
    const changes = await changesOf(project, knownFiles, plan)
    for (const [at, change] of changes.entries()) {
      await write(project, knownFiles, change).catch(error => {
        const written = changes.slice(0, at).map(({ filePath }) => filePath)
        if (at) error.message += ` O resto já foi feito: ${written.join(', ')}.`
        throw error
      })
    }
    return changes
  })
