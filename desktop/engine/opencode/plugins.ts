import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { readStart } from '../../files'
import { realPath } from '../../folders'

/** Where opencode looks for plugins, in a project and in the folders above it. */
const FOLDERS = ['.opencode/plugin', '.opencode/plugins']
const SETTINGS = ['opencode.json', 'opencode.jsonc', '.opencode/opencode.json', '.opencode/opencode.jsonc']

/** How many bytes of a settings file are read. No real one is as long. */
const MOST = 100_000

/** Whether a settings file may name a plugin. That includes files with escaped characters, and those that are too long. */
const mayName = async (file: string) => {
  const text = await readStart(file, MOST).catch(() => null)
  return !!text && (text.length === MOST || /plugin|\\u/i.test(`${text}`))
}

/**
 * Finds a file or folder that makes opencode run code of a project without asking. Some versions do so even if they have to
 * ignore the settings of projects. The person's own home folder isn't checked.
 */
export const findPlugins = async (folder: string) => {
  const home = realPath(homedir())
  for (let place = realPath(folder) ?? folder; place !== home; place = dirname(place)) {
    for (const name of FOLDERS) if (existsSync(join(place, name))) return join(place, name)
    for (const name of SETTINGS) if (await mayName(join(place, name))) return join(place, name)
    if (dirname(place) === place) return
  }
}
