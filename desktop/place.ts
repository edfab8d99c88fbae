import { existsSync } from 'node:fs'
import { delimiter, dirname, isAbsolute, join } from 'node:path'

/**
 * Where Windows has a program that is called by its name. Left to itself, it looks first in the folder where the program is to
 * run, and would take a "git.exe" that lies in somebody's project.
 */
export const placeOf = (command: string, { PATH = '', PATHEXT = '.COM;.EXE;.BAT;.CMD' }: NodeJS.ProcessEnv) => {
  if (/[\\/]/.test(command)) return command
  const names = PATHEXT.split(';').map(ending => command + ending.toLowerCase())
  if (command.includes('.')) names.unshift(command)
  const places = PATH.split(delimiter).filter(isAbsolute)
  const found = places.flatMap(folder => names.map(name => join(folder, name))).find(existsSync)
  // A program that isn't found has to fail as missing, wherever the command runs.
  return found ?? join(dirname(process.execPath), command)
}
