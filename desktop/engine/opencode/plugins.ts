import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { readStart } from '../../files'
import { realPath } from '../../folders'

/** Where opencode looks for plugins, in a project and in the folders above it. */
const FOLDERS = ['.opencode/plugin', '.opencode/plugins']
const SETTINGS = ['opencode.json', 'opencode.jsonc', '.opencode/opencode.json', '.opencode/opencode.jsonc']

/** How many bytes of a settings file are read. No real one is as long. */
const MAX_SETTINGS_BYTES = 100_000

/** Whether a settings file may name a plugin. That includes files with escaped characters, and those that are too long. */
const mayNamePlugin = async (file: string) => {
  const text = await readStart(file, MAX_SETTINGS_BYTES).catch(() => null)
  return !!text && (text.length === MAX_SETTINGS_BYTES || /plugin|\\u/i.test(`${text}`))
}

/**
 * Finds a file or folder that makes opencode run code of a project without asking. Some versions do so even if they have to
 * ignore the settings of projects. The person's own home folder isn't checked.
 */
export const findPlugins = async (folder: string) => {
  const home = realPath(homedir())
  for (let current = realPath(folder) ?? folder; current !== home; current = dirname(current)) {
    for (const name of FOLDERS) if (existsSync(join(current, name))) return join(current, name)
    for (const name of SETTINGS) if (await mayNamePlugin(join(current, name))) return join(current, name)
    if (dirname(current) === current) return
  }
}
