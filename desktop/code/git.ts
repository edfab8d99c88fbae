import { createReadStream, existsSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { ChangedFile, VelmoraCode } from '../../common/desktop'
import { isWithin, type PickedFolders, realPath } from '../folders'
import { startProgram } from '../process'

/** How long git may run, in ms, and how many characters of its output are read. */
const [TIMEOUT_MS, MAX_OUTPUT] = [15_000, 16 * 1024 * 1024]
/** How many lines of a new file are counted, and how many are shown. */
const [MAX_COUNTED_LINES, MAX_SHOWN_LINES] = [20_000, 3000]
/** How long the lines of new files are counted, in ms. Without a .gitignore, there may be tens of thousands of files. */
const MAX_COUNTING_MS = 1000

/**
 * Git must not run anything that the repository's own settings name: no watcher, hook, pager or filter, and no download of
 * missing objects.
 */
const SAFE_OPTIONS =
  '--no-pager --no-optional-locks --literal-pathspecs -c core.fsmonitor=false -c core.quotePath=false'
    .split(' ')
    .concat('-c', `core.hooksPath=${process.platform === 'win32' ? 'NUL' : '/dev/null'}`)
const ENVIRONMENT = { GIT_ALLOW_PROTOCOL: 'none', GIT_NO_LAZY_FETCH: '1', GIT_TERMINAL_PROMPT: '0' }

/** Runs git, and resolves to its output, which is cut if it is too long or git too slow. Null if git can't be started. */
const gitOutput = async (cwd: string, args: string[], settings = {}) => {
  let output = ''
  const { ended, stop } = startProgram('git', [...SAFE_OPTIONS, ...args], {
    cwd,
    env: { ...ENVIRONMENT, ...settings },
    until: AbortSignal.timeout(TIMEOUT_MS),
    onOutput(text) {
      output += text
      if (output.length > MAX_OUTPUT) void stop()
    },
  })
  const { error, signal } = await ended
  return error ? null : { text: output.slice(0, MAX_OUTPUT), isWhole: !signal && output.length <= MAX_OUTPUT }
}

const run = async (...args: Parameters<typeof gitOutput>) => (await gitOutput(...args))?.text ?? null

/** Splits output in which each part ends with a zero byte, since paths may contain any other one. */
const splitAtZeros = (text: string) => text.split('\0').slice(0, -1)

/**
 * Returns variables that switch off the filters in the repository's own settings. The person's own filters stay, except for Git
 * LFS if the repository gives it extensions, since these are programs too. Null if there are too many settings to check.
 */
const environmentWithoutFilters = async (cwd: string) => {
  const args = ['config', '--show-scope', '--name-only', '-z', '--get-regexp', '^(filter|lfs\\.extension)\\.']
  const found = await gitOutput(cwd, args)
  if (!found?.isWhole) return null
  const fields = splitAtZeros(found.text)
  const names = new Set<string>()
  for (let at = 0; at < fields.length; at += 2) {
    if (!/^(local|worktree)$/.test(fields[at])) continue
    names.add(fields[at + 1].startsWith('lfs.') ? 'filter.lfs' : fields[at + 1].replace(/\.[^.]*$/, ''))
  }
  const overrides = [...names].flatMap(name => [
    [`${name}.clean`, ''],
    [`${name}.smudge`, ''],
    [`${name}.process`, ''],
    [`${name}.required`, 'false'],
  ])
  // Set by variables, since the option `-c` ends a setting's name at its first "=", and a filter's name may contain one.
  const firstIndex = Number(process.env.GIT_CONFIG_COUNT) || 0
  const variables = overrides.flatMap(([name, value], at) => [
    [`GIT_CONFIG_KEY_${firstIndex + at}`, name],
    [`GIT_CONFIG_VALUE_${firstIndex + at}`, value],
  ])
  return Object.fromEntries([['GIT_CONFIG_COUNT', `${firstIndex + overrides.length}`], ...variables])
}

/** Git doesn't look for changes inside submodules by itself: their own settings, which weren't checked, could run something. */
const STATUS_ARGS = 'status --porcelain=v1 -z --ignore-submodules=dirty'.split(' ')
const DIFF_ARGS =
  'diff --no-color --no-ext-diff --no-textconv --ignore-submodules=dirty --submodule=short --relative'.split(' ')

/**
 * The paths of the submodules in a folder, where git can be asked as in any other repository. `prefix` is the folder's own path in
 * its repository, with a "/" at the end. With `file`, only the submodule that has this file is looked at.
 */
const submodulesIn = async (cwd: string, prefix: string, file?: string) => {
  const list = `${prefix.replace(/[^/]+/g, '..')}.gitmodules`
  if (!existsSync(join(cwd, list))) return []
  const found = await run(cwd, ['config', '--file', list, '-z', '--get-regexp', '^submodule\\..*\\.path$'])
  const named = splitAtZeros(found ?? '').map(entry => entry.slice(entry.indexOf('\n') + 1))
  const paths = named.filter(path => path.startsWith(prefix)).map(path => path.slice(prefix.length))
  const submodules: string[] = []
  for (const path of paths.sort()) {
    const place = join(cwd, path)
    if (file && !file.startsWith(`${path}/`)) continue
    // Git writes paths without "." and "..". Others could lead out of the folder.
    if (path.split(/[/\\]/).some(name => /^\.{0,2}$/.test(name))) continue
    // What is in another submodule is found there. Otherwise a few lines could have git asked without end.
    if (submodules.some(outer => `${path}/`.startsWith(`${outer}/`))) continue
    if (realPath(place) !== place || !existsSync(join(place, '.git'))) continue
    // Without a valid repository there, git would answer for the one around it. Its settings may name a folder elsewhere, too.
    const location = await run(place, ['rev-parse', '--is-inside-work-tree', '--show-prefix'])
    if (location === 'true\n\n') submodules.push(path)
  }
  return submodules
}

/** The folder from which to ask git about a file, which may be in a submodule, and the file's path there. */
const repositoryOf = async (cwd: string, path: string): Promise<[string, string]> => {
  const prefix = (await run(cwd, ['rev-parse', '--show-prefix'])) ?? ''
  const [outer] = await submodulesIn(cwd, prefix.replace(/\n$/, ''), path)
  return outer ? repositoryOf(join(cwd, outer), path.slice(outer.length + 1)) : [cwd, path]
}

/** The numbers of added and deleted lines by path, summed over all lists. */
const countLines = (lists: string[]) => {
  const counts = new Map<string, { a: number; d: number }>()
  for (const list of lists) {
    const parts = splitAtZeros(list)
    for (let at = 0; at < parts.length; at++) {
      const [added, deleted, ...path] = parts[at].split('\t')
      // A renamed file has no path here. Its old and its new name are the next two parts.
      const name = path.join('\t') || parts[(at += 2)]
      const { a, d } = counts.get(name) ?? { a: 0, d: 0 }
      counts.set(name, { a: a + (Number(added) || 0), d: d + (Number(deleted) || 0) })
    }
  }
  return counts
}

/** Reads up to `lines` lines of a new file, and at most `MAX_OUTPUT` bytes. */
const readFirstLines = async (cwd: string, path: string, lines: number) => {
  const real = realPath(join(cwd, path))
  if (!real || !isWithin(cwd, real) || !statSync(real, { throwIfNoEntry: false })?.isFile()) return []
  let text = ''
  let breaks = 0
  try {
    for await (const piece of createReadStream(real, { encoding: 'utf8', end: MAX_OUTPUT })) {
      // This is a binary file. Git doesn't count its lines either.
      if (piece.includes('\0')) return []
      text += piece
      breaks += piece.split('\n').length - 1
      if (breaks >= lines) break
    }
  } catch {
    return []
  }
  return text.split(/\r?\n/, lines)
}

const changeKind = (state: string) =>
  state.includes('D') ? 'D' : state === '??' || state.includes('A') ? 'A' : state.includes('R') ? 'R' : 'M'

/** The files that changed in a folder and its submodules; null if git can't be asked safely. New files are counted until `end`. */
const changesIn = async (cwd: string, prefix: string, end: number): Promise<ChangedFile[] | null> => {
  const filters = await environmentWithoutFilters(cwd)
  if (!filters) return null
  const git = async (...args: string[]) => (await run(cwd, args, filters)) ?? ''
  const status = await git(...STATUS_ARGS, '-uall', '--', '.')
  // Most submodules haven't changed.
  const lists = status ? [[], ['--cached']] : []
  const counts = countLines(await Promise.all(lists.map(args => git(...DIFF_ARGS, ...args, '--numstat', '-z'))))
  const changes: ChangedFile[] = []
  const parts = splitAtZeros(status)
  for (let at = 0; at < parts.length; at++) {
    const code = parts[at].slice(0, 2)
    const p = parts[at].slice(3 + prefix.length)
    // The next part is the old name of a renamed or copied file.
    if (/[RC]/.test(code)) at++
    const isCounted = code === '??' && performance.now() < end
    const { a, d } = counts.get(p) ?? {
      a: isCounted ? (await readFirstLines(cwd, p, MAX_COUNTED_LINES)).length : 0,
      d: 0,
    }
    changes.push({ p, s: changeKind(code), a, d })
  }
  for (const path of await submodulesIn(cwd, prefix)) {
    for (const change of (await changesIn(join(cwd, path), '', end)) ?? []) {
      changes.push({ ...change, p: `${path}/${change.p}` })
    }
  }
  return changes
}

/** Shows what changed in a project, and changes nothing. */
export const newGit = (folders: PickedFolders): Pick<VelmoraCode, 'gitStatus' | 'gitDiff'> => ({
  async gitStatus(pasta) {
    const cwd = folders.resolve(pasta)
    if (!cwd) return { ok: false }
    const location = await run(cwd, ['rev-parse', '--is-inside-work-tree', '--show-prefix'])
    if (location === null) return { ok: false, semGit: true }
    const [isInside, prefix = ''] = location.split('\n')
    if (isInside !== 'true') return { ok: false, semRepo: true }
    const arquivos = await changesIn(cwd, prefix, performance.now() + MAX_COUNTING_MS)
    if (!arquivos) return { ok: false }
    return { ok: true, arquivos: arquivos.sort((one, other) => one.p.localeCompare(other.p)) }
  },

  async gitDiff(caminho, pasta) {
    const folder = folders.resolve(pasta)
    const shownPath = `${caminho ?? ''}`.replaceAll('\\', '/')
    if (!folder || !shownPath || shownPath.split('/').includes('..') || shownPath.startsWith('/')) return { ok: false }
    const [cwd, path] = await repositoryOf(folder, shownPath)
    const filters = await environmentWithoutFilters(cwd)
    if (!filters) return { ok: false }
    const status = await run(cwd, [...STATUS_ARGS, '--branch', '--', path], filters)
    if (status === null) return { ok: false, semGit: true }
    const [branch, state = ''] = splitAtZeros(status)
    if (state.startsWith('??') || branch?.startsWith('## No commits yet')) {
      const lines = await readFirstLines(cwd, path, MAX_SHOWN_LINES)
      return { ok: true, diff: `--- /dev/null\n+++ b/${shownPath}\n${lines.map(line => `+${line}`).join('\n')}` }
    }
    const outer = shownPath.slice(0, shownPath.length - path.length)
    const names = [`--src-prefix=a/${outer}`, `--dst-prefix=b/${outer}`]
    const diff = await run(cwd, [...DIFF_ARGS, ...names, 'HEAD', '--', path], filters)
    return diff === null ? { ok: false, semGit: true } : { ok: true, diff }
  },
})
