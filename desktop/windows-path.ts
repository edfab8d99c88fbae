import { existsSync } from 'node:fs'
import { delimiter, dirname, isAbsolute, join } from 'node:path'

/**
 * Finds a program on the search path of Windows. Windows itself looks in the working directory first, and would run a "git.exe"
 * that lies in somebody's project.
 */
export const findOnWindowsPath = (
  command: string,
  { PATH = '', PATHEXT = '.COM;.EXE;.BAT;.CMD' }: NodeJS.ProcessEnv,
) => {
  if (/[\\/]/.test(command)) return command
  const fileNames = PATHEXT.split(';').map(extension => command + extension.toLowerCase())
  if (command.includes('.')) fileNames.unshift(command)
  const folders = PATH.split(delimiter).filter(isAbsolute)
  const found = folders.flatMap(folder => fileNames.map(name => join(folder, name))).find(existsSync)
  // A path without a file, so that the start fails. A bare name could still be found in the working directory.
  return found ?? join(dirname(process.execPath), command)
}
