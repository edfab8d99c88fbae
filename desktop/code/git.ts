import { createReadStream, statSync } from 'node:fs'
import { join } from 'node:path'
import type { ChangedFile, VelmoraCode } from '../../common/desktop'
import { type Folders, isWithin, realPath } from '../folders'
import { startProgram } from '../process'

/** How long git may take, in ms, and how much it may say, in characters. */
const [PATIENCE, MOST] = [15_000, 16 * 1024 * 1024]
/** The longest new file that is counted, and that is shown, in lines. */
const [COUNTED, SHOWN] = [20_000, 3000]
/** How long the lines of new files are counted, in ms. Where nobody told git what to ignore, tens of thousands are new. */
const COUNTING = 1000

/**
 * Looking at a folder must run nothing that its own settings name: no watcher, hook, pager or filter, and nothing that fetches
 * what is missing.
 */
const QUIET = '--no-pager --no-optional-locks --literal-pathspecs -c core.fsmonitor=false -c core.quotePath=false'
  .split(' ')
  .concat('-c', `core.hooksPath=${process.platform === 'win32' ? 'NUL' : '/dev/null'}`)
const ENVIRONMENT = { GIT_ALLOW_PROTOCOL: 'none', GIT_NO_LAZY_FETCH: '1', GIT_TERMINAL_PROMPT: '0' }

/** What git said, cut where it said too much or took too long; null where there is no git. */
const ask = async (cwd: string, words: string[], settings = {}) => {
  let said = ''
  const { ended, stop } = startProgram('git', [...QUIET, ...words], {
    cwd,
    env: { ...ENVIRONMENT, ...settings },
    until: AbortSignal.timeout(PATIENCE),
    onOutput(text) {
      said += text
      if (said.length > MOST) void stop()
    },
  })
  const { error, signal } = await ended
  return error ? null : { said: said.slice(0, MOST), isWhole: !signal && said.length <= MOST }
}

const run = async (...asked: Parameters<typeof ask>) => (await ask(...asked))?.said ?? null

/** Parts that end with a zero byte, so that any name can stand in them. */
const records = (text: string) => text.split('\0').slice(0, -1)

/**
 * The filters that the repository itself has, switched off. Those of the person's own settings stay, except that of Git LFS
 * where the repository gives it extensions: these are programs too. Null where its settings are too long to look through.
 */
const withoutFilters = async (cwd: string) => {
  const words = ['config', '--show-scope', '--name-only', '-z', '--get-regexp', '^(filter|lfs\\.extension)\\.']
  const found = await ask(cwd, words)
  if (!found?.isWhole) return null
  const all = records(found.said)
  const names = new Set<string>()
  for (let at = 0; at < all.length; at += 2) {
    if (!/^(local|worktree)$/.test(all[at])) continue
    names.add(all[at + 1].startsWith('lfs.') ? 'filter.lfs' : all[at + 1].replace(/\.[^.]*$/, ''))
  }
  const off = [...names].flatMap(name => [
    [`${name}.clean`, ''],
    [`${name}.smudge`, ''],
    [`${name}.process`, ''],
    [`${name}.required`, 'false'],
  ])
  // As variables, since a name in git's own words ends at its first "=", and a repository may choose one with it.
  const first = Number(process.env.GIT_CONFIG_COUNT) || 0
  const variables = off.flatMap(([name, value], at) => [
    [`GIT_CONFIG_KEY_${first + at}`, name],
    [`GIT_CONFIG_VALUE_${first + at}`, value],
  ])
  return Object.fromEntries([['GIT_CONFIG_COUNT', `${first + off.length}`], ...variables])
}

/** Nothing runs within a submodule: it has settings of its own, which nobody has looked through. */
const STATUS = 'status --porcelain=v1 -z --ignore-submodules=dirty'.split(' ')
const DIFF = 'diff --no-color --no-ext-diff --no-textconv --ignore-submodules=dirty --submodule=short --relative'.split(
  ' ',
)

/** Added and deleted lines by path, summed over both lists. */
const countLines = (lists: string[]) => {
  const counts = new Map<string, { a: number; d: number }>()
  for (const list of lists) {
    const parts = records(list)
    for (let at = 0; at < parts.length; at++) {
      const [added, deleted, ...path] = parts[at].split('\t')
      // A moved file's two names follow on their own.
      const name = path.join('\t') || parts[(at += 2)]
      const { a, d } = counts.get(name) ?? { a: 0, d: 0 }
      counts.set(name, { a: a + (Number(added) || 0), d: d + (Number(deleted) || 0) })
    }
  }
  return counts
}

/** The beginning of a new file of the project: up to so many lines, and no more than git may say. */
const beginningOf = async (cwd: string, path: string, lines: number) => {
  const real = realPath(join(cwd, path))
  if (!real || !isWithin(cwd, real) || !statSync(real, { throwIfNoEntry: false })?.isFile()) return []
  let text = ''
  let breaks = 0
  try {
    for await (const piece of createReadStream(real, { encoding: 'utf8', end: MOST })) {
      // It has no lines, as git sees it too.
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

const kindOf = (pair: string) =>
  pair.includes('D') ? 'D' : pair === '??' || pair.includes('A') ? 'A' : pair.includes('R') ? 'R' : 'M'

/** Shows what changed in a project, and changes nothing. */
export const newGit = (folders: Folders): Pick<VelmoraCode, 'gitStatus' | 'gitDiff'> => ({
  async gitStatus(pasta) {
    const cwd = folders.find(pasta)
    if (!cwd) return { ok: false }
    const place = await run(cwd, ['rev-parse', '--is-inside-work-tree', '--show-prefix'])
    if (place === null) return { ok: false, semGit: true }
    const [isInside, prefix = ''] = place.split('\n')
    if (isInside !== 'true') return { ok: false, semRepo: true }
    const filters = await withoutFilters(cwd)
    if (!filters) return { ok: false }
    const git = async (...words: string[]) => (await run(cwd, words, filters)) ?? ''
    const status = await git(...STATUS, '-uall', '--', '.')
    const counts = countLines([
      await git(...DIFF, '--numstat', '-z'),
      await git(...DIFF, '--cached', '--numstat', '-z'),
    ])
    const arquivos: ChangedFile[] = []
    const parts = records(status)
    const end = performance.now() + COUNTING
    for (let at = 0; at < parts.length; at++) {
      const pair = parts[at].slice(0, 2)
      const p = parts[at].slice(3 + prefix.length)
      // The old name of a moved or copied one.
      if (/[RC]/.test(pair)) at++
      const isCounted = pair === '??' && performance.now() < end
      const { a, d } = counts.get(p) ?? { a: isCounted ? (await beginningOf(cwd, p, COUNTED)).length : 0, d: 0 }
      arquivos.push({ p, s: kindOf(pair), a, d })
    }
    return { ok: true, arquivos: arquivos.sort((one, other) => one.p.localeCompare(other.p)) }
  },

  async gitDiff(caminho, pasta) {
    const cwd = folders.find(pasta)
    const path = `${caminho ?? ''}`.replaceAll('\\', '/')
    if (!cwd || !path || path.split('/').includes('..') || path.startsWith('/')) return { ok: false }
    const filters = await withoutFilters(cwd)
    if (!filters) return { ok: false }
    const status = await run(cwd, [...STATUS, '--branch', '--', path], filters)
    if (status === null) return { ok: false, semGit: true }
    const [branch, state = ''] = records(status)
    if (state.startsWith('??') || branch?.startsWith('## No commits yet')) {
      const lines = await beginningOf(cwd, path, SHOWN)
      return { ok: true, diff: `--- /dev/null\n+++ b/${path}\n${lines.map(line => `+${line}`).join('\n')}` }
    }
    const diff = await run(cwd, [...DIFF, '--src-prefix=a/', '--dst-prefix=b/', 'HEAD', '--', path], filters)
    return diff === null ? { ok: false, semGit: true } : { ok: true, diff }
  },
})
