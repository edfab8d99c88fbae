import type { SpawnOptions, StdioOptions } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { readdir, readFile } from 'node:fs/promises'
import type { Writable } from 'node:stream'
import { text } from 'node:stream/consumers'
import spawn from 'cross-spawn'
import { pause } from '../common/pause'
import { withoutSettings } from '../service/settings'
import { placeOf } from './place'

/** How a program ended: with its code, by a signal, or without ever having begun. */
export interface End {
  code: number | null
  signal: string | null
  error?: Error
  /** Something that it had left running was ended after it. */
  hadLeft?: boolean
}

export interface Program {
  pid: number | undefined
  /** By which all that it starts can be found, where it `leavesNothing`. */
  mark?: string
  /** Closed, unless `takesInput` was said: who waits for somebody to type would wait for ever. */
  input: Writable | null
  /** Resolved when it has ended with all that it started, and the last of its output was handed over. */
  ended: Promise<End>
  /** Ends it with its children: asks first, and forces those that are still there after a while. */
  stop(): Promise<End>
}

interface Options extends Pick<SpawnOptions, 'cwd' | 'windowsVerbatimArguments'> {
  /** What it gets beside the person's environment, in which Velmora's own settings are missing. */
  env?: NodeJS.ProcessEnv
  takesInput?: boolean
  /** Ends it, and lets none begin afterwards. */
  until?: AbortSignal
  /** Those that it starts end with it also when they have left its group: an agent's, of which nobody knows. */
  leavesNothing?: boolean
  /** Pieces of its output, in whole characters. */
  onOutput?: (text: string) => void
  onError?: (text: string) => void
}

/** How long a program may take to end by itself, in ms. */
const PATIENCE = 4000

/** Sends a signal to a program, or to a whole group by its leader's id as a negative one. Answers whether anybody was there; 0 only asks. */
const signal = (id: number, name: NodeJS.Signals | 0) => {
  try {
    return process.kill(id, name)
  } catch {
    return false
  }
}

/** Ends all that `find` finds, and answers whether there was anybody: asks each once, and forces those that stay. */
const endFound = async (find: () => number[] | Promise<number[]>) => {
  let hadAny = false
  for (const name of ['SIGTERM', 'SIGKILL'] as const) {
    const asked = new Set<number>()
    for (let patience = PATIENCE; patience > 0; patience -= 20) {
      const found = await find()
      if (!found.length) return hadAny
      hadAny = true
      for (const id of found.filter(id => !asked.has(id))) {
        signal(id, name)
        signal(id, 'SIGCONT')
        asked.add(id)
      }
      await pause(20)
    }
  }
  return hadAny
}

/** A program's group, with those that its children have made for themselves. Once it has ended, nobody knows them any more. */
const groupsOf = async (leader: number) => {
  // While it is held it begins nothing more.
  if (!signal(-leader, 'SIGSTOP')) return []
  const groups = new Set([leader])
  // Some systems take all that follows a "=" for the heading of one column.
  const columns = ['-o', 'pid=', '-o', 'ppid=', '-o', 'pgid=']
  const ps = spawn('ps', ['-A', ...columns], { stdio: ['ignore', 'pipe', 'ignore'] }).on('error', () => {})
  // A system without it has at least the program's own group.
  const rows = (await text(ps.stdout!).catch(() => '')).split('\n').map(row => row.trim().split(/\s+/).map(Number))
  const family = new Set([leader])
  for (const one of family) {
    for (const [child, parent, group] of rows) {
      if (parent !== one) continue
      family.add(child)
      groups.add(group)
    }
  }
  return [...groups]
}

export const endTree = async (leader: number) => {
  if (process.platform === 'win32') {
    const killer = spawn('taskkill', ['/pid', `${leader}`, '/t', '/f'], { stdio: 'ignore', windowsHide: true })
    await new Promise(done => killer.once('error', done).once('exit', done))
    return
  }
  const groups = await groupsOf(leader)
  await endFound(() => groups.map(group => -group).filter(id => signal(id, 0)))
}

/** The variable that tells who started a program. Children have it too, wherever they go. */
export const MARK = 'RUN_BY_VELMORA'

/** The programs with a mark, or one that begins so. Only Linux tells everybody the variables of a program. */
const marked = async (mark: string) => {
  const ids = (await readdir('/proc').catch(() => [])).filter(name => /^\d+$/.test(name))
  const variables = await Promise.all(ids.map(id => readFile(`/proc/${id}/environ`, 'latin1').catch(() => '')))
  return ids.filter((_, at) => `\0${variables[at]}`.includes(`\0${MARK}=${mark}`)).map(Number)
}

/** Ends the programs with a mark, and answers whether there were any. */
export const endMarked = (mark: string) => endFound(() => marked(mark))

const running = new Set<Program>()

let tellGuard = () => {}

/** Has somebody else end all programs if this one is killed and can't. `guard` is the built file of that name. */
export const guardPrograms = (guard: string) => {
  // In a group of its own: Ctrl+C is for all of this one.
  const stdio: StdioOptions = ['pipe', 'ignore', 'ignore']
  const { stdin } = spawn(process.execPath, [guard], { stdio, detached: true, windowsHide: true }).on('error', () => {})
  stdin?.on('error', () => {})
  tellGuard = () => stdin?.write(`${JSON.stringify([...running].map(({ pid, mark }) => ({ pid, mark })))}\n`)
}

/**
 * Starts a program in a group of its own, so that it ends with everything that it starts. `command` is the program itself:
 * no shell reads its arguments. On Windows it may also be a script, such as npx, which gets them as they are.
 */
export const startProgram = (command: string, args: string[], options: Options = {}): Program => {
  const { env, takesInput, until, leavesNothing, onOutput, onError, ...rest } = options
  until?.throwIfAborted()
  const mark = leavesNothing ? randomUUID() : undefined
  const place = process.platform === 'win32' ? placeOf(command, process.env) : command
  const child = spawn(place, args, {
    ...rest,
    env: { ...withoutSettings(process.env), ...env, ...(mark && { [MARK]: mark }) },
    stdio: [takesInput ? 'pipe' : 'ignore', onOutput ? 'pipe' : 'ignore', onError ? 'pipe' : 'ignore'],
    detached: process.platform !== 'win32',
    windowsHide: true,
  })
  const { pid } = child
  if (onOutput) child.stdout?.setEncoding('utf8').on('data', onOutput)
  if (onError) child.stderr?.setEncoding('utf8').on('data', onError)
  // It may end before it has read everything.
  child.stdin?.on('error', () => {})
  const allOutput = new Promise(done => child.once('close', done))
  const left = new Promise<End>(done => {
    child.once('error', error => done({ code: null, signal: null, error }))
    child.once('exit', (code, signal) => done({ code, signal }))
  })
  let ending: Promise<void> | undefined
  const endAll = () => {
    if (pid) ending ??= endTree(pid)
    return ending
  }
  const program: Program = {
    pid,
    mark,
    input: child.stdin,
    ended: left.then(async end => {
      // What it left behind must not go on after it was reported ended. On Windows nobody knows any more what that was.
      if (!ending && pid && process.platform !== 'win32' && signal(-pid, 0)) {
        // Some of it may just be ending by itself.
        await pause(100)
        end.hadLeft = !ending && signal(-pid, 0)
        await endAll()
      }
      await ending
      if (mark && (await endMarked(mark))) end.hadLeft = true
      // Who has left the group may hold the output open.
      await Promise.race([allOutput, pause(500)])
      running.delete(program)
      // The signal would keep what the program has written.
      until?.removeEventListener('abort', program.stop)
      tellGuard()
      return end
    }),
    stop() {
      // Afterwards, another program may have its number.
      if (running.has(program)) void endAll()
      return program.ended
    },
  }
  until?.addEventListener('abort', program.stop)
  running.add(program)
  tellGuard()
  return program
}

/** Ends every program that runs, for the end of our own. */
export const stopPrograms = () => Promise.all([...running].map(program => program.stop()))
