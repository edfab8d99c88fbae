import { spawnSync } from 'node:child_process'
import { getEventListeners } from 'node:events'
import { existsSync } from 'node:fs'
import { delimiter, join, relative } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { newProject } from './fixture'
import { startProgram } from './process'
import { findOnWindowsPath } from './windows-path'

/** Whether a process runs. `Z` marks a zombie, which has ended, but is still listed. */
const isAlive = (pid: number) => /^[^Z]/.test(`${spawnSync('ps', ['-o', 'stat=', '-p', `${pid}`]).stdout}`)

/** Runs a script, and resolves to its end and its output. `onPiece` is called at each piece of output. */
const run = async (script: string, onPiece?: (program: ReturnType<typeof startProgram>) => void) => {
  let written = ''
  const program = startProgram(process.execPath, ['-e', script], {
    onOutput(text) {
      written += text
      onPiece?.(program)
    },
  })
  return { ...(await program.ended), written }
}

afterEach(() => vi.unstubAllEnvs())

test('a program gets the person’s environment and its own variables, but none of Velmora’s settings', async () => {
  const theirs = { PATH: process.env.PATH, HTTPS_PROXY: 'http://proxy:3128', OLLAMA_HOST: '10.0.0.2', MODEL: 'a4' }
  const ours = {
    MODEL_API_NOSSA: '{}',
    VELMORA_SERVICE: 'https://a',
    PEXELS_KEY: 'k',
    DATABASE_TOKEN: 't',
    PORT: '7230',
  }
  for (const [name, value] of Object.entries({ ...theirs, ...ours })) vi.stubEnv(name, value)
  let written = ''
  const script = 'console.log(JSON.stringify(process.env))'
  await startProgram(process.execPath, ['-e', script], { env: { PORT: '3000' }, onOutput: text => (written += text) })
    .ended
  const got = JSON.parse(written)
  expect(got).toMatchObject({ ...theirs, PORT: '3000' })
  expect(Object.keys(ours).filter(name => name in got)).toEqual(['PORT'])
})

test('output is decoded correctly, even if a piece ends within a character', async () => {
  const script = `
    const bytes = Buffer.from('ação 😀')
    const write = at => at < bytes.length ? process.stdout.write(bytes.subarray(at, at + 1), () => setTimeout(write, 2, at + 1)) : process.exit(3)
    write(0)`
  expect(await run(script)).toEqual({ code: 3, signal: null, written: 'ação 😀' })
})

test('the children of a program end with it, whether it is stopped or exits', async () => {
  const parent = (then: string, more = '') => `
    const { spawn } = require('node:child_process')
    const script = 'setInterval(() => {}, 1000); console.log(process.pid); process.send(0)'
    const child = spawn(process.execPath, ['-e', script], { stdio: ['ignore', 'inherit', 'inherit', 'ipc']${more} })
    child.once('message', () => { ${then} })`
  // The second child has a process group of its own.
  for (const more of ['', ', detached: true']) {
    const stopped = await run(parent('', more), program => void program.stop())
    expect(stopped.signal).toBe('SIGTERM')
    expect(isAlive(Number(stopped.written))).toBe(false)
  }
  const exited = await run(parent('process.exit(0)'))
  expect(exited).toMatchObject({ code: 0, hadLeft: true })
  expect(isAlive(Number(exited.written))).toBe(false)
})

test('a program that ignores SIGTERM is killed', async () => {
  const end = await run(`process.on('SIGTERM', () => {}); console.log(1); setInterval(() => {}, 1000)`, program => {
    void program.stop()
  })
  expect(end.signal).toBe('SIGKILL')
})

test('starting a missing program reports the error', async () => {
  expect((await startProgram('velmora-nowhere', []).ended).error?.message).toMatch(/ENOENT/)
})

test('an abort signal that outlives its program doesn’t keep it in memory', async () => {
  const { signal } = new AbortController()
  await startProgram(process.execPath, ['-e', ''], { until: signal }).ended
  expect(getEventListeners(signal, 'abort')).toEqual([])
})

test('on Windows a program is found on the search path, never in the working directory', () => {
  const { home, project, put } = newProject({ 'outro.exe': '' })
  for (const name of ['git.exe', 'npx', 'npx.cmd']) put(`../programas/${name}`, '')
  const programs = join(home, 'programas')
  const find = (command: string) =>
    findOnWindowsPath(command, { PATH: [relative('', project), programs].join(delimiter) })
  expect(['git', 'git.exe', 'npx'].map(find)).toEqual(
    ['git.exe', 'git.exe', 'npx.cmd'].map(name => join(programs, name)),
  )
  expect(existsSync(find('outro'))).toBe(false)
})
