import { mkdir, open, readdir, readFile, writeFile } from 'node:fs/promises'
import { dirname } from 'node:path'
import type { ProjectEntry } from '../../common/coding'
import { beginning } from '../../common/text'
import { pathIn, placeIn } from './paths'

/** Folders that hold what was made or downloaded, and by far the most files. */
export const IGNORED = ['.git', 'node_modules', 'dist', 'win-unpacked', '.vercel']

/** What a folder of a project holds. */
export const listFolder = async (project: string, path?: string): Promise<ProjectEntry[]> => {
  const folder = await placeIn(project, path)
  const from = await pathIn(project, folder)
  return (await readdir(folder, { withFileTypes: true }))
    .filter(entry => !(entry.isDirectory() && IGNORED.includes(entry.name)))
    .map(entry => ({
      path: from ? `${from}/${entry.name}` : entry.name,
      name: entry.name,
      type: entry.isDirectory() ? 'directory' : 'file',
    }))
}

/** The beginning of a file's text, so that a log of gigabytes costs no more than a page of it. */
export const readStart = async (project: string, path: string, length: number) => {
  const file = await open(await placeIn(project, path))
  try {
    // No letter takes more than three bytes for each unit of a text's length.
    const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(length * 3 + 3) })
    const text = buffer.toString('utf8', 0, bytesRead)
    return { text: beginning(text, length), isCut: text.length > length }
  } finally {
    await file.close()
  }
}

/** The whole of a file that can be written back without a loss: any other encoding would lose its accents. */
export const readWhole = async (project: string, path: string) => {
  try {
    return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(
      await readFile(await placeIn(project, path)),
    )
  } catch (error) {
    throw error instanceof TypeError ? new Error(`${path} não é um texto em UTF-8.`) : error
  }
}

export const writeWhole = async (project: string, path: string, text: string) => {
  const place = await placeIn(project, path)
  await mkdir(dirname(place), { recursive: true })
  await writeFile(place, text)
}
