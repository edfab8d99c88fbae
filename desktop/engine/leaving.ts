import { homedir } from 'node:os'
import { resolve } from 'node:path'
import { isWithin, realPath } from '../folders'

/** What an agent reads of a command that has left something at work. */
export const LEFT_BEHIND = '[o que ficou em segundo plano foi encerrado com o comando]'

/** Where every command may write. */
const NOWHERE = /^\/dev\/(null|stdout|stderr|tty|fd\/\d+)$/

/** Longer than any file's name: a key or a whole text that is handed over. */
const NO_NAME = /[^/\\]{256}/

/** Places that are looked up for one command: more would hold up the window. */
const MOST = 5000

/** What a shell makes of the beginning of a word. */
const expanded = (word: string) =>
  word
    .replace(/^~/, homedir())
    .replace(/\$\{?(\w+)\}?|%(\w+)%/g, (_, unix, windows) => process.env[unix ?? windows] ?? '')

/**
 * Whether a command names a place outside of the project's folder. It reads the words alone, so that a command which wants to
 * hide that can: this only asks once more where "always" would let it through, and keeps nothing in. It begins in `from`.
 */
export const leavesFolder = (command: string, folder: string, from = folder) => {
  const root = realPath(folder)
  if (!root || /(^|[;&|(\n])[^\S\n]*cd\s*(-|$|[;&|)\n])/.test(command)) return true
  const words = command.split(/[\s;|&<>()"'`=,:]+/).filter(Boolean)
  const isOutside = (place: string) => {
    const real = realPath(place)
    return !real || !isWithin(root, real)
  }
  // A command may go into a folder first, and find a link there.
  const entered = words.filter((_, at) => words[at - 1] === 'cd').map(word => resolve(from, expanded(word)))
  const places = [...new Set([from, ...entered])]
  const named = [...new Set(words.map(expanded))].filter(word => !NOWHERE.test(word) && !NO_NAME.test(word))
  if (named.length * places.length > MOST) return true
  return [from, ...named].some(word => places.some(place => isOutside(resolve(place, word))))
}
