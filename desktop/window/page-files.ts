import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join, sep } from 'node:path'
import { headersOf, withSettings } from '../../common/page-files'

export interface PageFile {
  headers: Record<string, string>
  body: Buffer
}

/** The files at the program's own address, by their paths. */
export type PageFiles = Map<string, PageFile>

/** Frames may show a project's preview, which a server on this machine provides. */
const FRAMES = 'http://127.0.0.1:*'

/** A service worker would look for its updates without asking the shell. Compressed copies only help over a network. */
const NOT_SERVED = /^\/sw\.js$|\.br$/

/** Reads all files of the built page into memory, since another start may rebuild them while this program runs. */
export const readPageFiles = (folder: string, settings: object) => {
  const files: PageFiles = new Map()
  for (const name of readdirSync(folder, { recursive: true, encoding: 'utf8' })) {
    const path = `/${name.replaceAll(sep, '/')}`
    if (NOT_SERVED.test(path) || !statSync(join(folder, name)).isFile()) continue
    const body = readFileSync(join(folder, name))
    files.set(path, {
      headers: { ...headersOf(path, { frames: FRAMES }), 'Cache-Control': 'no-store' },
      body: path.endsWith('.html') ? Buffer.from(withSettings(`${body}`, settings)) : body,
    })
  }
  return files
}
