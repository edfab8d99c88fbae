import { existsSync, statSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join, relative, resolve, sep } from 'node:path'
import { isWithin, realPath } from '../folders'

/** What an agent reads of a command that has left something at work. */
export const LEFT_BEHIND = '[o que ficou em segundo plano foi encerrado com o comando]'

/** Where every command may read and write. */
const NOWHERE = /^\/dev\/(null|zero|u?random|stdin|stdout|stderr|tty|fd\/\d+)$/

/** Longer than any file's name: a key or a whole text that is handed over. */
const NO_NAME = /[^/\\]{256}/

/** Places that are looked up for one command, the folders that it may be in, and its words: more would hold up the window. */
const MOST = { places: 5000, folders: 20, words: 200_000, own: 500 }

/** The words of a command line, each with its quotes, and the signs between them. */
const WORDS =
  /(?:\\[\s\S]|'[^']*'|"[^"\\]*(?:\\[\s\S][^"\\]*)*"|[^\s;|&<>()'"\\]+)+|&>+|[<>]+[&|]?|&&|\|\||[;\n]+|[|&()]/g
const QUOTED = /'([^']*)'|"([^"\\]*(?:\\[\s\S][^"\\]*)*)"/g
const unquoted = (word: string) => word.replace(QUOTED, (_, one, two) => one ?? two)
const PIECES = /[\s;|&<>()"'`=,:]+/

/** What may stand before a program's name. Whether it runs then nobody knows. */
const BEFORE = /^(if|then|elif|else|do|while|until|time|!|\{)$/
const SHELL = /^(\S*\/)?((ba|da|k|z)?sh|eval)$/
const SYSTEM = /^(\/usr(\/local)?)?\/bin\/[\w.+-]+$/
const PROGRAM = /\/bin\/[\w.+-]+$/
const REPLACED = /\$\(|`/

/** What a shell makes of the beginning of a word. A variable that the command itself sets could be any place within. */
const expanded = (word: string) =>
  word
    .replace(/^~/, homedir())
    .replace(/\$\{?(PWD|PATH)\b\}?/g, '.')
    .replace(/\$\{?(\w+)\}?|%(\w+)%/g, (_, unix, windows) => process.env[unix ?? windows] ?? '.')

/** Whether a shell may make another word of this one. */
const isOpen = (word: string, isQuoted: boolean) => /\$[\w{(]/.test(word) || (!isQuoted && /[*?[{\\]/.test(word))

/** A pattern, an address of a site or the end of a tag may begin like a path, but there is no such place. */
const isNoPlace = (word: string) => process.platform !== 'win32' && !existsSync(word.match(/^\/+[^/]+/)?.[0] ?? '/')

/** Where programs put what they need for a while. */
const TEMPORARY = process.platform === 'win32' ? [tmpdir()] : [tmpdir(), '/tmp']

/** Whether a place is an agent's own among the temporary ones: in what wasn't there when its commands first named it. */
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

/** A text that stands below its command, until a line that has only its end. */
const BELOW = /(?<!<)<<-?[ \t]*(['"]?)([A-Za-z_]\w*)\1/
const MARK = '\u0001'

/** A command without the texts below it, which it names by their numbers. */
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
 * Whether a command names a place outside of the project's folder. It reads the words alone, so that a command which wants to
 * hide that can: this only asks once more where "always" would let it through, and keeps nothing in. It begins in `from`, and
 * `own` are temporary places that it may use, to which it adds.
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
      // Within a quoted text, a slash that stands alone divides, or begins a comment.
      if (/^\/+$/.test(word) && isQuoted && piece !== text) return false
      const isFixed = !isOpen(piece, isQuoted)
      if (isFixed && word[0] === '/' && isNoPlace(word)) return false
      return places
        .map(place => resolve(place, word))
        .some(place => isOutside(place) && !(isFixed && isOwn(place, own)))
    })

  /** The same for all words of one program's call. `end` is the sign behind it. */
  const callLeaves = (words: string[], end: string, places: string[]) => {
    const isShell = words.some(word => SHELL.test(word))
    hasShell ||= isShell
    return words.some((word, at) => {
      // A project's own Python, say, is a link to the system's.
      const isProgram = () => places.every(place => PROGRAM.test(realPath(resolve(place, word)) ?? ''))
      if (!at && (SYSTEM.test(word) || (/^[\w.][\w./-]*$/.test(word) && !/\.\.\//.test(word) && isProgram())))
        return false
      const below = word[0] === MARK ? texts[Number(word.slice(1))] : undefined
      // The text below such a command is only written down, or says what a commit is about.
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

  /** The same for a whole line, which may be in any of these places when it begins. */
  const leaves = (line: string, begin: string[]): boolean => {
    const signs = [...(line.match(WORDS) ?? []), '\n']
    read += signs.length
    if (read > MOST.words) return true
    let places = begin
    let last: string[] | undefined
    /** Where it was before the calls that depend on each other, if one of them may not have gone elsewhere. */
    let doubtful: string[] | undefined
    let words: string[] = []
    let before = ''
    const outer: string[][] = []
    for (const sign of signs) {
      if (/^(&>|[<>])/.test(sign)) {
        // Behind a redirection stands a file, and no program.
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
  // A text that is written down may be what the shell then runs.
  return hasShell && texts.some(({ text }) => leaves(text, [from]))
}
