import { realpathSync } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { join, relative, resolve, sep } from 'node:path'
import type { ProjectEntry, ProjectFile } from '../../common/coding'
import { decodeText, isBinary } from '../../common/extract/encoding'
import { beginning } from '../../common/text'
import { IGNORED, readStart, replaceFile } from '../files'
import { isWithin, realPath } from '../folders'
import { failure } from './failure'

/** The real place of a path inside a project. One that leads out of it, by whatever way, is refused. */
export const placeIn = (project: string, path = '.') => {
  // One that has another name by now isn't made anew: nobody would look for the file there.
  const root = realpathSync.native(project)
  const place = realPath(resolve(project, path))
  if (!place || !isWithin(root, place)) throw new Error(`Caminho fora da pasta do projeto: ${path}`)
  return place
}

/** A path as the page and models write it: from the project's folder on. */
export const pathIn = (project: string, place: string) =>
  relative(realPath(project) ?? project, place).replaceAll(sep, '/')

/** Whether a file is one of Git's own: it runs what some of them name, whenever anybody uses it. */
export const isOfGit = (project: string, path: string) =>
  pathIn(project, placeIn(project, path)).toLowerCase().split('/').includes('.git')

/** Whether a link leads to a folder of the same project. Another one can't be opened, whatever it is. */
const isLinkedFolder = async (project: string, link: string) => {
  try {
    return (await stat(placeIn(project, link))).isDirectory()
  } catch {
    return false
  }
}

/** What a folder of a project holds. */
export const listFolder = async (project: string, path?: string) => {
  const folder = placeIn(project, path)
  const from = pathIn(project, folder)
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
  return listed.filter(({ name, type }) => !(type === 'directory' && IGNORED.includes(name)))
}

/** The text in UTF-8, and nothing for any other encoding: written back, it would lose its accents. */
const utf8 = (bytes: Uint8Array) => {
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
  } catch {
    return null
  }
}

/** The beginning of a file's text, whatever its encoding, and why it can't be written back. */
export const readText = async (project: string, path: string, length: number): Promise<ProjectFile> => {
  // No letter takes more than three bytes for each unit of a text's length.
  const bytes = await readStart(placeIn(project, path), length * 3 + 3)
  const text = decodeText(bytes)
  const raw = beginning(text, length)
  if (isBinary(text)) return { raw, readOnly: 'binary' }
  if (text.length > length) return { raw, readOnly: 'cut' }
  const whole = utf8(bytes)
  // With the mark that it may begin with, which is written back.
  return whole === null ? { raw, readOnly: 'encoding' } : { raw: whole }
}

/** What a project tells every agent that works in it. A link to something outside tells nothing: it could be anybody's key. */
export const guideIn = async (project: string, path = 'AGENTS.md') =>
  (await readText(project, path, 40_000).catch(() => undefined))?.raw

/** Bytes of a file that is changed in one go: a larger one would hold up the window meanwhile. No source is as long. */
const MOST = 4 * 1024 * 1024

/** The whole of a file that can be written back. */
export const readWhole = async (project: string, path: string) => {
  const bytes = await readStart(placeIn(project, path), MOST + 1)
  if (bytes.length > MOST) throw new Error(`${path} tem mais de 4 MB: mude-o com um comando.`)
  const text = utf8(bytes)
  if (text !== null) return text
  throw failure(
    { text: 'Não está em UTF-8, e regravado perderia os acentos.' },
    `${path} não é um texto em UTF-8, e regravado perderia letras. Nada foi feito: use um comando que mantenha a codificação.`,
  )
}

/** The same, and nothing for a file that isn't there. */
export const presentText = (project: string, path: string) =>
  readWhole(project, path).catch(error => {
    if (error.code === 'ENOENT') return ''
    throw error
  })

/** `check` fails where the file isn't to be replaced any more. */
export const writeWhole = (project: string, path: string, text: string, check?: () => Promise<unknown>) =>
  replaceFile(placeIn(project, path), text, check)
