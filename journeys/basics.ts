import { type ChildProcess, spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, test, vi } from 'vitest'

const endings: (() => unknown)[] = []

/** Runs `end` after all tests of the file. The last one added runs first. */
export const atTheEnd = (end: () => unknown) => void endings.push(end)

afterAll(async () => {
  const problems: unknown[] = []
  for (const end of endings.reverse()) {
    try {
      await end()
    } catch (problem) {
      problems.push(problem)
    }
  }
  if (problems.length) throw problems[0]
})

/** Creates a promise, `opened`, that resolves when the test calls `open`. */
export const newGate = () => {
  let open = () => {}
  const opened = new Promise<void>(done => {
    open = done
  })
  return { open, opened }
}

/**
 * Returns a `test` function for tests that build on each other. If only one runs, by `-t`, those before it run first. `begin` is
 * called before each of them.
 */
export const newTestSequence = (begin = () => {}) => {
  const parts: (() => Promise<void>)[] = []
  return (name: string, body: () => Promise<void>) => {
    const earlier = parts.slice()
    let running: Promise<void> | undefined
    const start = () => {
      begin()
      return body()
    }
    parts.push(() => (running ??= start()))
    test(name, async () => {
      for (const runEarlier of earlier) await runEarlier().catch(() => {})
      await parts[earlier.length]()
    })
  }
}

export const temporaryFolder = () => {
  const folder = mkdtempSync(join(tmpdir(), 'velmora-'))
  // A program that is just ending may still write into the folder.
  atTheEnd(() => vi.waitFor(() => rmSync(folder, { recursive: true, force: true }), { timeout: 10_000 }))
  return folder
}

export interface RunningService {
  url: string
  /** The invitation code for the first account, which the service prints until there is an administrator; else empty. */
  invite: string
  process: ChildProcess
  /** Everything that the service printed. */
  output: () => string
  stop(signal?: NodeJS.Signals): Promise<void>
}

/** Starts the built service in a process of its own. */
export const startService = (environment: Record<string, string> = {}): Promise<RunningService> =>
  new Promise((done, fail) => {
    const service = spawn(process.execPath, [join(process.env.VELMORA_DIST ?? 'dist', 'service/main.js')], {
      env: {
        ...process.env,
        PORT: '0',
        VELMORA_OPEN: '0',
        OLLAMA_HOST: '127.0.0.1:1',
        TASK_TOOLS_URL: 'http://127.0.0.1:1',
        ...environment,
      },
    })
    let output = ''
    const ended = new Promise<void>(end => service.once('exit', () => end()))
    const stop = async (signal: NodeJS.Signals = 'SIGTERM') => {
      service.kill(signal)
      await ended
    }
    const read = (chunk: Buffer) => {
      output += chunk
      const url = output.match(/Velmora is at (\S+) .*\n/)?.[1]
      const invite = output.match(/administrator:\n(\S+)\n/)?.[1] ?? ''
      if (url) done({ url, invite, process: service, output: () => output, stop })
    }
    service.stdout.on('data', read)
    service.stderr.on('data', read)
    service.once('exit', code => fail(new Error(`The service ended with ${code}:\n${output}`)))
    atTheEnd(() => stop())
  })
