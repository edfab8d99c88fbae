import type { SpawnOptions, StdioOptions } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { readdir, readFile } from 'node:fs/promises'
import type { Writable } from 'node:stream'
import { text } from 'node:stream/consumers'
import spawn from 'cross-spawn'
import { delay } from '../common/delay'
import { withoutSettings } from '../service/settings'
import { findOnWindowsPath } from './windows-path'

/** How a program ended: with an exit code, by a signal, or with an error because it never started. */
export interface ProgramEnd {
  code: number | null
  signal: string | null
  error?: Error
  /** True if the program left other processes running, which were then ended. */
  hadLeft?: boolean
}

export interface Program {
  pid: number | undefined
  /** Marks the environment of the program and its descendants, so that they can be found. Only with `endsDetached`. */
  mark?: string
  /** Null without `takesInput`: a program that waits for input would never end. */
  input: Writable | null
  /** Resolves once the program and the rest of its process group have ended, and their output was passed on. */
  ended: Promise<ProgramEnd>
  /** Ends the program and its children: with SIGTERM, and after a while with SIGKILL. */
  stop(): Promise<ProgramEnd>
}

interface Options extends Pick<SpawnOptions, 'cwd' | 'windowsVerbatimArguments'> {
  /** Added to the person's environment, from which Velmora's own settings are removed. */
  env?: NodeJS.ProcessEnv
  takesInput?: boolean
  /** Stops the program when aborted. With an aborted signal, `startProgram` throws. */
  until?: AbortSignal
  /** On Linux, also ends processes that have left the program's group. An agent may start some without anybody knowing. */
  endsDetached?: boolean
  /** Called with each piece of output, which never ends within a character. */
  onOutput?: (text: string) => void
  onError?: (text: string) => void
}

/** How long a program may take to end after SIGTERM, in ms. Then it gets SIGKILL. */
const EXIT_TIMEOUT_MS = 4000

/** Sends a signal to a process, or to the group with a negative id. Returns false if there is none; 0 only checks that. */
const signal = (id: number, name: NodeJS.Signals | 0) => {
  try {
    return process.kill(id, name)
  } catch {
    return false
  }
}

/** Ends all processes that `find` returns: with SIGTERM, then with SIGKILL. Resolves to whether there were any. */
const endProcesses = async (find: () => number[] | Promise<number[]>) => {
  let hadAny = false
  for (const name of ['SIGTERM', 'SIGKILL'] as const) {
    const signalled = new Set<number>()
    for (let remainingMs = EXIT_TIMEOUT_MS; remainingMs > 0; remainingMs -= 20) {
      const found = await find()
      if (!found.length) return hadAny
      hadAny = true
      for (const id of found.filter(id => !signalled.has(id))) {
        signal(id, name)
        signal(id, 'SIGCONT')
        signalled.add(id)
      }
      await delay(20)
    }
  }
  return hadAny
}

/**
 * Suspends a program, and finds the process groups of it and its descendants. After the program's end, they can't be traced back
 * to it any more.
 */
const suspendAndFindGroups = async (leader: number) => {
  // While the program is suspended, it can't start anything new.
  if (!signal(-leader, 'SIGSTOP')) return []
  const groups = new Set([leader])
  // In a single `-o`, some systems take everything after the "=" for a heading.
  const columns = ['-o', 'pid=', '-o', 'ppid=', '-o', 'pgid=']
  const ps = spawn('ps', ['-A', ...columns], { stdio: ['ignore', 'pipe', 'ignore'] }).on('error', () => {})
  // Without `ps`, only the program's own group is found.
  const rows = (await text(ps.stdout!).catch(() => '')).split('\n').map(row => row.trim().split(/\s+/).map(Number))
  const family = new Set([leader])
  for (const member of family) {
    for (const [child, parent, group] of rows) {
      if (parent !== member) continue
      family.add(child)
      groups.add(group)
    }
  }
  return [...groups]
}

export const endProcessTree = async (leader: number) => {
  if (process.platform === 'win32') {
    const killer = spawn('taskkill', ['/pid', `${leader}`, '/t', '/f'], { stdio: 'ignore', windowsHide: true })
    await new Promise(done => killer.once('error', done).once('exit', done))
    return
  }
  const groups = await suspendAndFindGroups(leader)
  await endProcesses(() => groups.map(group => -group).filter(id => signal(id, 0)))
}

/** The environment variable with a program's mark. All descendants inherit it, even outside of the program's group. */
export const MARK_VARIABLE = 'RUN_BY_VELMORA'

/** Finds the processes whose mark begins with `mark`. Only Linux shows the environment of other processes. */
const findMarked = async (mark: string) => {
  const ids = (await readdir('/proc').catch(() => [])).filter(name => /^\d+$/.test(name))
  const variables = await Promise.all(ids.map(id => readFile(`/proc/${id}/environ`, 'latin1').catch(() => '')))
  return ids.filter((_, at) => `\0${variables[at]}`.includes(`\0${MARK_VARIABLE}=${mark}`)).map(Number)
}

/** Ends the processes whose mark begins with `mark`. Resolves to whether there were any. */
export const endMarkedProcesses = (mark: string) => endProcesses(() => findMarked(mark))

const running = new Set<Program>()

let updateWatchdog = () => {}

/** Starts a watchdog that ends all programs if this process is killed. `guard` is the path of the built guard.ts. */
export const startWatchdog = (guard: string) => {
  // Ctrl+C ends every process in the group of this one, so the watchdog needs its own.
  const stdio: StdioOptions = ['pipe', 'ignore', 'ignore']
  const { stdin } = spawn(process.execPath, [guard], { stdio, detached: true, windowsHide: true }).on('error', () => {})
  stdin?.on('error', () => {})
  updateWatchdog = () => stdin?.write(`${JSON.stringify([...running].map(({ pid, mark }) => ({ pid, mark })))}\n`)
}

/**
 * Starts a program in a process group of its own, all of which ends with it. No shell interprets `args`, not even on Windows,
 * where `command` may also be a script such as npx.
 */
export const startProgram = (command: string, args: string[], options: Options = {}): Program => {
  const { env, takesInput, until, endsDetached, onOutput, onError, ...spawnOptions } = options
  until?.throwIfAborted()
  const mark = endsDetached ? randomUUID() : undefined
  const executable = process.platform === 'win32' ? findOnWindowsPath(command, process.env) : command
  const child = spawn(executable, args, {
    ...spawnOptions,
    env: { ...withoutSettings(process.env), ...env, ...(mark && { [MARK_VARIABLE]: mark }) },
    stdio: [takesInput ? 'pipe' : 'ignore', onOutput ? 'pipe' : 'ignore', onError ? 'pipe' : 'ignore'],
    detached: process.platform !== 'win32',
    windowsHide: true,
  })
  const { pid } = child
  if (onOutput) child.stdout?.setEncoding('utf8').on('data', onOutput)
  if (onError) child.stderr?.setEncoding('utf8').on('data', onError)
  // Writing fails if the program ends before it has read everything.
  child.stdin?.on('error', () => {})
  const allOutput = new Promise(done => child.once('close', done))
  const exited = new Promise<ProgramEnd>(done => {
    child.once('error', error => done({ code: null, signal: null, error }))
    child.once('exit', (code, signal) => done({ code, signal }))
  })
  let ending: Promise<void> | undefined
  const endAll = () => {
    if (pid) ending ??= endProcessTree(pid)
    return ending
  }
  const program: Program = {
    pid,
    mark,
    input: child.stdin,
    ended: exited.then(async end => {
      // Remaining children have to end before `ended` resolves. On Windows they can't be found any more.
      if (!ending && pid && process.platform !== 'win32' && signal(-pid, 0)) {
        // Some children may be about to end by themselves.
        await delay(100)
        end.hadLeft = !ending && signal(-pid, 0)
        await endAll()
      }
      await ending
      if (mark && (await endMarkedProcesses(mark))) end.hadLeft = true
      // A process that has left the group may keep the output open.
      await Promise.race([allOutput, delay(500)])
      running.delete(program)
      // Otherwise a long-lived signal would keep the program's output in memory.
      until?.removeEventListener('abort', program.stop)
      updateWatchdog()
      return end
    }),
    stop() {
      // After the program's end, the system may give its id to another one.
      if (running.has(program)) void endAll()
      return program.ended
    },
  }
  until?.addEventListener('abort', program.stop)
  running.add(program)
  updateWatchdog()
  return program
}

/** Stops all running programs, before this process itself ends. */
export const stopPrograms = () => Promise.all([...running].map(program => program.stop()))
