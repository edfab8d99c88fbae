import { randomUUID } from 'node:crypto'
import { constants, readFileSync } from 'node:fs'
import { access, chmod, mkdir, open, rename, rm, stat, writeFile } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { FILE_GONE } from '../common/coding'

/** Folders of generated or downloaded files, which are never listed or searched: they hold by far the most files. */
export const IGNORED_FOLDERS = ['.git', 'node_modules', 'dist', 'win-unpacked', '.vercel']

/** Opens a file without waiting. Otherwise, a pipe that nobody writes to would block one of Node's four threads for files. */
const READ_FLAGS = constants.O_RDONLY | constants.O_NONBLOCK

const ERROR_MESSAGES: Record<string, string> = {
  ENOENT: FILE_GONE,
  EACCES: 'você não tem permissão para isto.',
  EPERM: 'você não tem permissão para isto.',
  EROFS: 'este disco só permite leitura.',
  EISDIR: 'isto é uma pasta.',
  ENOTDIR: 'isto não é uma pasta.',
  EEXIST: 'já existe um arquivo com este nome.',
  ENOSPC: 'o disco está cheio.',
}

/** The message that people read about a file error. */
export const fileErrorMessage = (error: unknown) => {
  const { code, message } = error as NodeJS.ErrnoException
  return ERROR_MESSAGES[code ?? ''] ?? message
}

/** Reads a JSON file; undefined if it is missing, invalid or null. */
export const readJson = <Value>(path: string): Value | undefined => {
  try {
    return JSON.parse(readFileSync(path, 'utf8')) ?? undefined
  } catch {
    return undefined
  }
}

/** Reads only the beginning of a file, so that a log of gigabytes costs no more than a short one. */
export const readStart = async (path: string, length: number) => {
  const file = await open(path, READ_FLAGS)
  try {
    const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(length) })
    return buffer.subarray(0, bytesRead)
  } finally {
    await file.close()
  }
}

/** Whether a file may be written. `mode` is checked too, since root has access to protected files. */
const isWritable = async (path: string, mode: number) =>
  (mode & 0o222) !== 0 &&
  (await access(path, constants.W_OK).then(
    () => true,
    () => false,
  ))

/** Replaces a file atomically, or creates it. Throws if it is write-protected. If `check` rejects, the old one stays. */
export const replaceFile = async (path: string, text: string | Buffer, check?: () => Promise<unknown>) => {
  await mkdir(dirname(path), { recursive: true })
  const old = await stat(path).catch(() => null)
  if (old?.isDirectory()) throw Object.assign(new Error(), { code: 'EISDIR' })
  // Renaming over a file only needs write access to its folder.
  if (old && !(await isWritable(path, old.mode))) throw new Error('este arquivo está protegido contra gravação.')
  // Only a short suffix: the file's own name may be nearly as long as file systems allow.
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
