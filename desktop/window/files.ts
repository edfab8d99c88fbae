import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join, sep } from 'node:path'
import { headersOf, withSettings } from '../../common/page-files'

export interface File {
  headers: Record<string, string>
  body: Buffer
}

/** The program's files by their paths. */
export type Files = Map<string, File>

/** A project's preview, which this machine serves, may stand in a frame. */
const FRAMES = 'http://127.0.0.1:*'

/**
 * Once registered, a service worker would look for newer versions of itself past the shell. And what is packed for the way
 * through a network has none to go here.
 */
const NOT_HERE = /^\/sw\.js$|\.br$/

/** Reads the built page at once: a second start may build it anew while this program runs. */
export const readFiles = (folder: string, settings: object) => {
  const files: Files = new Map()
  for (const name of readdirSync(folder, { recursive: true, encoding: 'utf8' })) {
    const path = `/${name.replaceAll(sep, '/')}`
    if (NOT_HERE.test(path) || !statSync(join(folder, name)).isFile()) continue
    const body = readFileSync(join(folder, name))
    files.set(path, {
      headers: { ...headersOf(path, { frames: FRAMES }), 'Cache-Control': 'no-store' },
      body: path.endsWith('.html') ? Buffer.from(withSettings(`${body}`, settings)) : body,
    })
  }
  return files
}
