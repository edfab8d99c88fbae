import { realpathSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { join, relative, resolve, sep } from 'node:path'
import type { ProjectEntry, ProjectFile } from '../../common/coding'
import { decodeText, isBinary } from '../../common/extract/encoding'
import { beginning } from '../../common/text'
import { IGNORED_FOLDERS, readStart, replaceFile } from '../files'
import { isWithin, realPath } from '../folders'
import { failure } from './failure'

/** Resolves a path inside a project with all its links. Throws if it leads out of the project. */
export const absolutePathIn = (project: string, path = '.') => {
  // Throws if the project's folder was renamed. Writing would create it again, where nobody would look for the file.
  const root = realpathSync.native(project)
  const absolutePath = realPath(resolve(project, path))
  if (!absolutePath || !isWithin(root, absolutePath)) throw new Error(`Caminho fora da pasta do projeto: ${path}`)
  return absolutePath
}

/** A path relative to the project's folder, with "/" on all systems, as the page and the models write it. */
export const relativePathIn = (project: string, absolutePath: string) =>
  relative(realPath(project) ?? project, absolutePath).replaceAll(sep, '/')

/** Whether a file is inside a .git folder. Git runs the programs that some of these files name. */
export const isInGitFolder = (project: string, path: string) =>
  relativePathIn(project, absolutePathIn(project, path)).toLowerCase().split('/').includes('.git')

/** Whether a link leads to a folder in the same project. Other folders can't be opened, and are listed as files. */
const isLinkedFolder = async (project: string, link: string) => {
  try {
    return (await stat(absolutePathIn(project, link))).isDirectory()
  } catch {
    return false
  }
}

/** Lists a folder of a project, without ignored folders such as node_modules. */
export const listFolder = async (project: string, path?: string) => {
  const folder = absolutePathIn(project, path)
  const from = relativePathIn(project, folder)
  const entries = await readdir(folder, { withFileTypes: true })
  const listed = await Promise.all(
    entries.map(async (entry): Promise<ProjectEntry> => {
      const { name } = entry
      const isLink = entry.isSymbolicLink() && (await isLinkedFolder(project, join(folder, name)))
      return {
        path: from ? `${from}/${name}` : name,
        name,
        type: isLink || entry.isDirectory() ? 'directory' : 'file',
        ...(isLink && { isLink }),
      }
    }),
  )
  return listed.filter(({ name, type }) => !(type === 'directory' && IGNORED_FOLDERS.includes(name)))
}

/** Decodes UTF-8; null for any other encoding, which would be lost if the text was written back. */
const decodeUtf8 = (bytes: Uint8Array) => {
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
  } catch {
    return null
  }
}

/** Reads the beginning of a text file in any encoding. `readOnly` says why it must not be written back. */
export const readProjectFile = async (project: string, path: string, length: number): Promise<ProjectFile> => {
  // In UTF-8, a text takes at most three bytes for each unit of its `length`.
  const bytes = await readStart(absolutePathIn(project, path), length * 3 + 3)
  const text = decodeText(bytes)
  const raw = beginning(text, length)
  if (isBinary(text)) return { raw, readOnly: 'binary' }
  if (text.length > length) return { raw, readOnly: 'cut' }
  const decoded = decodeUtf8(bytes)
  // This includes the byte order mark, which has to be written back, too.
  return decoded === null ? { raw, readOnly: 'encoding' } : { raw: decoded }
}

/** Reads a project's instructions for agents. A link to a file outside is ignored: that could be a secret key. */
export const readGuide = async (project: string, path = 'AGENTS.md') =>
  (await readProjectFile(project, path, 40_000).catch(() => undefined))?.raw

/** The most bytes of a file that an agent can change: a larger one would block the program. No source file is as long. */
const MAX_EDITABLE_BYTES = 4 * 1024 * 1024

/** Reads a whole file. Throws if it is too long or not in UTF-8, and so can't be written back. */
export const readWholeFile = async (project: string, path: string) => {
  const bytes = await readStart(absolutePathIn(project, path), MAX_EDITABLE_BYTES + 1)
  if (bytes.length > MAX_EDITABLE_BYTES) throw new Error(`${path} tem mais de 4 MB: mude-o com um comando.`)
  const text = decodeUtf8(bytes)
  if (text !== null) return text
  throw failure(
    { text: 'Não está em UTF-8, e regravado perderia os acentos.' },
    `${path} não é um texto em UTF-8, e regravado perderia letras. Nada foi feito: use um comando que mantenha a codificação.`,
  )
}

/** Like `readWholeFile`, but returns an empty text if the file doesn't exist. */
export const readFileOrEmpty = (project: string, path: string) =>
  readWholeFile(project, path).catch(error => {
    if (error.code === 'ENOENT') return ''
    throw error
  })

/** Replaces a file, unless `check` rejects right before that. */
export const writeProjectFile = (project: string, path: string, text: string, check?: () => Promise<unknown>) =>
  replaceFile(absolutePathIn(project, path), text, check)
