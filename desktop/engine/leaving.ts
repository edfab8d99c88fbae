import { existsSync, statSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join, relative, resolve, sep } from 'node:path'
import { isWithin, realPath } from '../folders'

/** The note for the agent when a command's background processes were ended. */
export const LEFT_BEHIND = '[o que ficou em segundo plano foi encerrado com o comando]'

/** Devices that every command may read and write. */
const NOWHERE = /^\/dev\/(null|zero|u?random|stdin|stdout|stderr|tty|fd\/\d+)$/

/** Too long for the name of a file: this is a key or some other text. */
const NO_NAME = /[^/\\]{256}/

/** Limits for checking one command, and for an agent's own temporary files: more would block the program. */
const MOST = { places: 5000, folders: 20, words: 200_000, own: 500 }

/** Matches the words of a command line, with their quotes, and the operators between them. */
const WORDS =
  /(?:\\[\s\S]|'[^']*'|"[^"\\]*(?:\\[\s\S][^"\\]*)*"|[^\s;|&<>()'"\\]+)+|&>+|[<>]+[&|]?|&&|\|\||[;\n]+|[|&()]/g
const QUOTED = /'([^']*)'|"([^"\\]*(?:\\[\s\S][^"\\]*)*)"/g
const unquoted = (word: string) => word.replace(QUOTED, (_, one, two) => one ?? two)
const PIECES = /[\s;|&<>()"'`=,:]+/

/** Shell keywords that can precede a program's name. It isn't known whether that program then runs. */
const BEFORE = /^(if|then|elif|else|do|while|until|time|!|\{)$/
const SHELL = /^(\S*\/)?((ba|da|k|z)?sh|eval)$/
const SYSTEM = /^(\/usr(\/local)?)?\/bin\/[\w.+-]+$/
const PROGRAM = /\/bin\/[\w.+-]+$/
const REPLACED = /\$\(|`/

/** Expands "~" and variables like a shell. Variables that only the command itself sets count as the current folder. */
const expanded = (word: string) =>
  word
    .replace(/^~/, homedir())
    .replace(/\$\{?(PWD|PATH)\b\}?/g, '.')
    .replace(/\$\{?(\w+)\}?|%(\w+)%/g, (_, unix, windows) => process.env[unix ?? windows] ?? '.')

/** Whether a shell may replace this word by others. */
const isOpen = (word: string, isQuoted: boolean) => /\$[\w{(]/.test(word) || (!isQuoted && /[*?[{\\]/.test(word))

/** Whether a word only looks like an absolute path, as a pattern or the path of a URL may: its first folder doesn't exist. */
const isNoPlace = (word: string) => process.platform !== 'win32' && !existsSync(word.match(/^\/+[^/]+/)?.[0] ?? '/')

/** The system's folders for temporary files. */
const TEMPORARY = process.platform === 'win32' ? [tmpdir()] : [tmpdir(), '/tmp']

/** Whether a temporary file is the agent's own: it didn't exist when a command of the agent first named it. */
const isOwn = (place: string, own: Set<string>) => {
  const real = realPath(place)
  return TEMPORARY.some(folder => {
    const root = realPath(folder)
    if (!root || !real || real === root || !isWithin(root, real)) return false
    const uppermost = join(root, relative(root, real).split(sep)[0])
    if (!own.has(uppermost) && (own.size >= MOST.own || existsSync(uppermost))) return false
    own.add(uppermost)
    return true
  })
}

const isFolder = (place: string) => !!statSync(place, { throwIfNoEntry: false })?.isDirectory()

/** Matches the beginning of a here-document: a text below the command, which ends at a line with only its end mark. */
const BELOW = /(?<!<)<<-?[ \t]*(['"]?)([A-Za-z_]\w*)\1/
const MARK = '\u0001'

/** Takes the here-documents out of a command, and puts their numbers there. */
const withoutTexts = (command: string) => {
  const texts: { text: string; isFixed: boolean }[] = []
  let open: { end: string; isQuoted: boolean; lines: string[] } | undefined
  const lines: string[] = []
  for (const line of command.split('\n')) {
    if (!open) {
      const begins = line.replace(BELOW, (_, quote, end) => {
        open = { end, isQuoted: !!quote, lines: [] }
        return `< ${MARK}${texts.length} `
      })
      lines.push(begins)
    } else if (line.trim() !== open.end) open.lines.push(line)
    else {
      const text = open.lines.join('\n')
      texts.push({ text, isFixed: open.isQuoted || !REPLACED.test(text) })
      open = undefined
    }
  }
  return open ? { line: command, texts: [] } : { line: lines.join('\n'), texts }
}

/**
 * Whether a command names a place outside of the project's folder. This is no sandbox: a command can hide what it does. It only
 * decides if the person is asked although they said "always". `from` is the working directory. `own` has the agent's temporary
 * files, and gets new ones.
 */
export const leavesFolder = (command: string, folder: string, own = new Set<string>(), from = folder) => {
  const root = realPath(folder)
  const { line, texts } = withoutTexts(command)
  const known = new Map<string, boolean>()
  let read = 0
  let hasShell = false

  const isOutside = (place: string) => {
    const before = known.get(place)
    if (before !== undefined) return before
    const real = known.size < MOST.places && realPath(place)
    const isIt = !root || !real || !isWithin(root, real)
    known.set(place, isIt)
    return isIt
  }

  /** Whether a word, or a text within quotes, names a place outside. */
  const names = (text: string, isQuoted: boolean, places: string[]) =>
    /\w:\/\/\S/.test(text) ||
    [...new Set(text.split(PIECES))].some(piece => {
      const word = expanded(piece)
      if (!word || NOWHERE.test(word) || NO_NAME.test(word)) return false
      // In quoted code, a slash alone is a division or begins a comment.
      if (/^\/+$/.test(word) && isQuoted && piece !== text) return false
      const isFixed = !isOpen(piece, isQuoted)
      if (isFixed && word[0] === '/' && isNoPlace(word)) return false
      return places
        .map(place => resolve(place, word))
        .some(place => isOutside(place) && !(isFixed && isOwn(place, own)))
    })

  /** Whether the call of one program names a place outside. `end` is the operator behind it. */
  const callLeaves = (words: string[], end: string, places: string[]) => {
    const isShell = words.some(word => SHELL.test(word))
    hasShell ||= isShell
    return words.some((word, at) => {
      // The Python in a project, for example, is a link to the system's.
      const isProgram = () => places.every(place => PROGRAM.test(realPath(resolve(place, word)) ?? ''))
      if (!at && (SYSTEM.test(word) || (/^[\w.][\w./-]*$/.test(word) && !/\.\.\//.test(word) && isProgram())))
        return false
      const below = word[0] === MARK ? texts[Number(word.slice(1))] : undefined
      // These commands only write the text to a file, or use it as the message of a commit.
      if (below?.isFixed && end !== '|' && /^(cat|tee|git)$/.test(words[0])) return false
      if (below) return names(below.text, true, places)
      const text = unquoted(word)
      const isQuoted = text.length === word.length - 2 && /^['"]/.test(word)
      if (isQuoted && isShell) return leaves(text, places)
      const [begin, close] = word[0] === '"' ? [text.indexOf('$('), text.lastIndexOf(')')] : [-1, -1]
      if (begin >= 0 && close > begin) {
        const around = `${text.slice(0, begin)} ${text.slice(close)}`
        return leaves(text.slice(begin + 2, close), places) || names(around, isQuoted, places)
      }
      if (words[0] === 'git' && /^-(\w*m|-message)$/.test(words[at - 1]) && !REPLACED.test(text)) return false
      return names(text, isQuoted, places)
    })
  }

  /** Whether a command line names a place outside. It may begin in any of the folders in `begin`. */
  const leaves = (line: string, begin: string[]): boolean => {
    const signs = [...(line.match(WORDS) ?? []), '\n']
    read += signs.length
    if (read > MOST.words) return true
    let places = begin
    let last: string[] | undefined
    /** The folders before a chain of "&&", if a "cd" in it may have been skipped. */
    let doubtful: string[] | undefined
    let words: string[] = []
    let before = ''
    const outer: string[][] = []
    for (const sign of signs) {
      if (/^(&>|[<>])/.test(sign)) {
        // After a redirection comes a file, and not a program.
        if (!words.length) words.push(':')
        continue
      }
      if (!/^[;|&\n()]/.test(sign)) {
        words.push(sign)
        continue
      }
      const first = words.findIndex(word => !BEFORE.test(word))
      const call = first < 0 ? [] : words.slice(first)
      if (call[0] === 'cd') {
        const given = call.slice(1).find(word => !/^-[LP-]$/.test(word))
        const way = given && expanded(unquoted(given))
        const entered = way === '-' ? last : way && places.map(place => resolve(place, way))
        if (!entered || entered.some(place => isOutside(place) && !isOwn(place, own))) return true
        const isSure = !first && !/^[|&]$/.test(sign) && before !== '||' && entered.every(isFolder)
        if (before === '&&') doubtful ??= places
        last = places
        places = isSure ? entered.map(place => realPath(place) ?? place) : [...new Set([...places, ...entered])]
      } else if (callLeaves(call, sign, places)) return true
      if (sign !== '&&' && doubtful) {
        places = [...new Set([...doubtful, ...places])]
        doubtful = undefined
      }
      if (places.length > MOST.folders) return true
      if (sign === '(') outer.push(places)
      if (sign === ')') places = outer.pop() ?? places
      before = sign
      words = []
    }
    return false
  }

  if (isOutside(from) || leaves(line, [from])) return true
  // A here-document that is written to a file may be a script that the shell then runs.
  return hasShell && texts.some(({ text }) => leaves(text, [from]))
}
