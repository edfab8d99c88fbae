import { existsSync, statSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join, relative, resolve, sep } from 'node:path'
import { isWithin, realPath } from '../folders'

/** The note for the agent when a command's background processes were ended. */
export const BACKGROUND_ENDED = '[o que ficou em segundo plano foi encerrado com o comando]'

/** Devices that every command may read and write. */
const HARMLESS_DEVICE = /^\/dev\/(null|zero|u?random|stdin|stdout|stderr|tty|fd\/\d+)$/

/** Too long for the name of a file: this is a key or some other text. */
const TOO_LONG_FOR_NAME = /[^/\\]{256}/

/** Limits for checking one command, and for an agent's own temporary files: more would block the program. */
const LIMITS = { places: 5000, folders: 20, words: 200_000, own: 500 }

/** Matches the words of a command line, with their quotes, and the operators between them. */
const TOKENS =
  /(?:\\[\s\S]|'[^']*'|"[^"\\]*(?:\\[\s\S][^"\\]*)*"|[^\s;|&<>()'"\\]+)+|&>+|[<>]+[&|]?|&&|\|\||[;\n]+|[|&()]/g
const QUOTED = /'([^']*)'|"([^"\\]*(?:\\[\s\S][^"\\]*)*)"/g
const unquoted = (word: string) => word.replace(QUOTED, (_, one, two) => one ?? two)
const SEPARATORS = /[\s;|&<>()"'`=,:]+/

/** Shell keywords that can precede a program's name. It isn't known whether that program then runs. */
const SHELL_KEYWORD = /^(if|then|elif|else|do|while|until|time|!|\{)$/
const SHELL = /^(\S*\/)?((ba|da|k|z)?sh|eval)$/
const SYSTEM_PROGRAM = /^(\/usr(\/local)?)?\/bin\/[\w.+-]+$/
const PROGRAM = /\/bin\/[\w.+-]+$/
const SUBSTITUTION = /\$\(|`/

/** Expands "~" and variables like a shell. PATH, and variables that only the command sets, count as the current folder. */
const expanded = (word: string) =>
  word
    .replace(/^~/, homedir())
    .replace(/\$\{?(PWD|PATH)\b\}?/g, '.')
    .replace(/\$\{?(\w+)\}?|%(\w+)%/g, (_, unix, windows) => process.env[unix ?? windows] ?? '.')

/** Whether a shell may replace this word by others. */
const mayExpand = (word: string, isQuoted: boolean) => /\$[\w{(]/.test(word) || (!isQuoted && /[*?[{\\]/.test(word))

/** Whether a word only looks like an absolute path, as a pattern or the path of a URL may: its first folder doesn't exist. */
const isNoPath = (word: string) => process.platform !== 'win32' && !existsSync(word.match(/^\/+[^/]+/)?.[0] ?? '/')

/** The system's folders for temporary files. */
const TEMPORARY_FOLDERS = process.platform === 'win32' ? [tmpdir()] : [tmpdir(), '/tmp']

/** Whether a temporary file is the agent's own: it didn't exist when a command of the agent first named it. */
const isOwnTemporaryFile = (path: string, ownFiles: Set<string>) => {
  const real = realPath(path)
  return TEMPORARY_FOLDERS.some(folder => {
    const root = realPath(folder)
    if (!root || !real || real === root || !isWithin(root, real)) return false
    const uppermost = join(root, relative(root, real).split(sep)[0])
    if (!ownFiles.has(uppermost) && (ownFiles.size >= LIMITS.own || existsSync(uppermost))) return false
    ownFiles.add(uppermost)
    return true
  })
}

const isFolder = (path: string) => !!statSync(path, { throwIfNoEntry: false })?.isDirectory()

/** Matches the beginning of a here-document: a text below the command, which ends at a line with only its end mark. */
const HERE_DOCUMENT = /(?<!<)<<-?[ \t]*(['"]?)([A-Za-z_]\w*)\1/
const PLACEHOLDER = '\u0001'

/** Takes the here-documents out of a command, and puts their numbers there. */
const extractHereDocuments = (command: string) => {
  const texts: { text: string; isFixed: boolean }[] = []
  let open: { end: string; isQuoted: boolean; lines: string[] } | undefined
  const lines: string[] = []
  for (const line of command.split('\n')) {
    if (!open) {
      const begins = line.replace(HERE_DOCUMENT, (_, quote, end) => {
        open = { end, isQuoted: !!quote, lines: [] }
        return `< ${PLACEHOLDER}${texts.length} `
      })
      lines.push(begins)
    } else if (line.trim() !== open.end) open.lines.push(line)
    else {
      const text = open.lines.join('\n')
      texts.push({ text, isFixed: open.isQuoted || !SUBSTITUTION.test(text) })
      open = undefined
    }
  }
  return open ? { line: command, texts: [] } : { line: lines.join('\n'), texts }
}

/**
 * Whether a command names a place outside of the project's folder. This is no sandbox: a command can hide what it does. It only
 * decides if the person is asked although they said "always". `from` is the working directory. `ownFiles` has the agent's
 * temporary files, and gets new ones.
 */
export const leavesFolder = (command: string, folder: string, ownFiles = new Set<string>(), from = folder) => {
  const root = realPath(folder)
  const { line, texts } = extractHereDocuments(command)
  const checked = new Map<string, boolean>()
  let tokenCount = 0
  let hasShell = false

  const isOutside = (place: string) => {
    const cached = checked.get(place)
    if (cached !== undefined) return cached
    const real = checked.size < LIMITS.places && realPath(place)
    const isOut = !root || !real || !isWithin(root, real)
    checked.set(place, isOut)
    return isOut
  }

  /** Whether a word, or a text within quotes, names a place outside. */
  const namesOutside = (text: string, isQuoted: boolean, folders: string[]) =>
    /\w:\/\/\S/.test(text) ||
    [...new Set(text.split(SEPARATORS))].some(piece => {
      const word = expanded(piece)
      if (!word || HARMLESS_DEVICE.test(word) || TOO_LONG_FOR_NAME.test(word)) return false
      // In quoted code, a slash alone is a division or begins a comment.
      if (/^\/+$/.test(word) && isQuoted && piece !== text) return false
      const isFixed = !mayExpand(piece, isQuoted)
      if (isFixed && word[0] === '/' && isNoPath(word)) return false
      return folders
        .map(place => resolve(place, word))
        .some(place => isOutside(place) && !(isFixed && isOwnTemporaryFile(place, ownFiles)))
    })

  /** Whether the call of one program names a place outside. `end` is the operator behind it. */
  const callLeaves = (words: string[], end: string, folders: string[]) => {
    const isShell = words.some(word => SHELL.test(word))
    hasShell ||= isShell
    return words.some((word, at) => {
      // The Python in a project, for example, is a link to the system's.
      const isProgram = () => folders.every(place => PROGRAM.test(realPath(resolve(place, word)) ?? ''))
      if (!at && (SYSTEM_PROGRAM.test(word) || (/^[\w.][\w./-]*$/.test(word) && !/\.\.\//.test(word) && isProgram())))
        return false
      const hereDocument = word[0] === PLACEHOLDER ? texts[Number(word.slice(1))] : undefined
      // These commands only write the text to a file, or use it as the message of a commit.
      if (hereDocument?.isFixed && end !== '|' && /^(cat|tee|git)$/.test(words[0])) return false
      if (hereDocument) return namesOutside(hereDocument.text, true, folders)
      const text = unquoted(word)
      const isQuoted = text.length === word.length - 2 && /^['"]/.test(word)
      if (isQuoted && isShell) return leaves(text, folders)
      const [begin, close] = word[0] === '"' ? [text.indexOf('$('), text.lastIndexOf(')')] : [-1, -1]
      if (begin >= 0 && close > begin) {
        const around = `${text.slice(0, begin)} ${text.slice(close)}`
        return leaves(text.slice(begin + 2, close), folders) || namesOutside(around, isQuoted, folders)
      }
      if (words[0] === 'git' && /^-(\w*m|-message)$/.test(words[at - 1]) && !SUBSTITUTION.test(text)) return false
      return namesOutside(text, isQuoted, folders)
    })
  }

  /** Whether a command line names a place outside. Its working directory may be any of `startFolders`. */
  const leaves = (line: string, startFolders: string[]): boolean => {
    const tokens = [...(line.match(TOKENS) ?? []), '\n']
    tokenCount += tokens.length
    if (tokenCount > LIMITS.words) return true
    let folders = startFolders
    let previousFolders: string[] | undefined
    /** The folders before a chain of "&&", if a "cd" in it may have been skipped. */
    let foldersBefore: string[] | undefined
    let words: string[] = []
    let previousOperator = ''
    const outerFolders: string[][] = []
    for (const token of tokens) {
      if (/^(&>|[<>])/.test(token)) {
        // After a redirection comes a file, and not a program.
        if (!words.length) words.push(':')
        continue
      }
      if (!/^[;|&\n()]/.test(token)) {
        words.push(token)
        continue
      }
      const programIndex = words.findIndex(word => !SHELL_KEYWORD.test(word))
      const call = programIndex < 0 ? [] : words.slice(programIndex)
      if (call[0] === 'cd') {
        const argument = call.slice(1).find(word => !/^-[LP-]$/.test(word))
        const target = argument && expanded(unquoted(argument))
        const entered = target === '-' ? previousFolders : target && folders.map(place => resolve(place, target))
        if (!entered || entered.some(place => isOutside(place) && !isOwnTemporaryFile(place, ownFiles))) return true
        const isSure = !programIndex && !/^[|&]$/.test(token) && previousOperator !== '||' && entered.every(isFolder)
        if (previousOperator === '&&') foldersBefore ??= folders
        previousFolders = folders
        folders = isSure ? entered.map(place => realPath(place) ?? place) : [...new Set([...folders, ...entered])]
      } else if (callLeaves(call, token, folders)) return true
      if (token !== '&&' && foldersBefore) {
        folders = [...new Set([...foldersBefore, ...folders])]
        foldersBefore = undefined
      }
      if (folders.length > LIMITS.folders) return true
      if (token === '(') outerFolders.push(folders)
      if (token === ')') folders = outerFolders.pop() ?? folders
      previousOperator = token
      words = []
    }
    return false
  }

  if (isOutside(from) || leaves(line, [from])) return true
  // A here-document that is written to a file may be a script that the shell then runs.
  return hasShell && texts.some(({ text }) => leaves(text, [from]))
}
