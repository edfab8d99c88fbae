import { randomUUID } from 'node:crypto'
import { constants, readFileSync } from 'node:fs'
import { access, chmod, mkdir, open, rename, rm, stat, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { GONE } from '../common/coding'

/** Folders that hold what was made or downloaded, and by far the most files. */
export const IGNORED = ['.git', 'node_modules', 'dist', 'win-unpacked', '.vercel']

/** How files of others are opened. A pipe that nobody writes to would be waited for, and four of them hold up all other files. */
const READING = constants.O_RDONLY | constants.O_NONBLOCK

const PROBLEMS: Record<string, string> = {
  ENOENT: GONE,
  EACCES: 'você não tem permissão para isto.',
  EPERM: 'você não tem permissão para isto.',
  EROFS: 'este disco só permite leitura.',
  EISDIR: 'isto é uma pasta.',
  ENOTDIR: 'isto não é uma pasta.',
  EEXIST: 'já existe um arquivo com este nome.',
  ENOSPC: 'o disco está cheio.',
}

/** What went wrong with a file, in words for people. */
export const problemOf = (error: unknown) => {
  const { code, message } = error as NodeJS.ErrnoException
  return PROBLEMS[code ?? ''] ?? message
}

/** What a file says as JSON; undefined where it says nothing. */
export const readJson = <Value>(path: string): Value | undefined => {
  try {
    return JSON.parse(readFileSync(path, 'utf8')) ?? undefined
  } catch {
    return undefined
  }
}

/** The first bytes of a file, so that a log of gigabytes costs no more than a page of it. */
export const readStart = async (path: string, length: number) => {
  const file = await open(path, READING)
  try {
    const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(length) })
    return buffer.subarray(0, bytesRead)
  } finally {
    await file.close()
  }
}

/** Whether a file may be written. Who may do anything would write over protected ones, too. */
const isWritable = async (path: string, mode: number) =>
  (mode & 0o222) !== 0 &&
  (await access(path, constants.W_OK).then(
    () => true,
    () => false,
  ))

/**
 * Puts a text into the place of a file, unless that is protected. The old one stays until the new one is whole, and for good if
 * `check` fails then.
 */
export const replaceFile = async (path: string, text: string | Buffer, check?: () => Promise<unknown>) => {
  await mkdir(dirname(path), { recursive: true })
  const old = await stat(path).catch(() => null)
  if (old?.isDirectory()) throw Object.assign(new Error(), { code: 'EISDIR' })
  // To take its place only the folder has to be writable.
  if (old && !(await isWritable(path, old.mode))) throw new Error('este arquivo está protegido contra gravação.')
  // A short one: the file's own name may be nearly as long as systems allow.
  const draft = join(dirname(path), `.${basename(path)}.${randomUUID().slice(0, 8)}`)
  try {
    await writeFile(draft, text, { flush: true })
    if (old) await chmod(draft, old.mode & 0o777)
    await check?.()
    await rename(draft, path)
  } catch (error) {
    await rm(draft, { force: true })
    throw error
  }
}
