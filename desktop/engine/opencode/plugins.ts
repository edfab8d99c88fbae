import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { readStart } from '../../files'
import { realPath } from '../../folders'

/** Where the program looks for plugins, in a project and in the folders above it. */
const FOLDERS = ['.opencode/plugin', '.opencode/plugins']
const SETTINGS = ['opencode.json', 'opencode.jsonc', '.opencode/opencode.json', '.opencode/opencode.jsonc']

/** Bytes. Nobody's settings are as long. */
const MOST = 100_000

/** Also what is written in another way, or too long to be looked through, may name one. */
const mayName = async (file: string) => {
  const text = await readStart(file, MOST).catch(() => null)
  return !!text && (text.length === MOST || /plugin|\\u/i.test(`${text}`))
}

/**
 * What would make the program run code of a project's as soon as it works there, and unasked: some versions do so even though
 * they are told to leave the project's settings alone. What lies in the person's own home is theirs.
 */
export const findPlugins = async (folder: string) => {
  const home = realPath(homedir())
  for (let place = realPath(folder) ?? folder; place !== home; place = dirname(place)) {
    for (const name of FOLDERS) if (existsSync(join(place, name))) return join(place, name)
    for (const name of SETTINGS) if (await mayName(join(place, name))) return join(place, name)
    if (dirname(place) === place) return
  }
}
