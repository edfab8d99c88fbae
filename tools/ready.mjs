import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'

const [major, minor] = process.versions.node.split('.').map(Number)
if (major < 20 || (major === 20 && minor < 19)) {
  console.error(
    `Velmora needs Node 20.19 or newer, and this is ${process.versions.node}. Get one from https://nodejs.org.`,
  )
  process.exit(1)
}

export const root = resolve(import.meta.dirname, '..')
const at = (...parts) => join(root, ...parts)

const print = (...paths) => {
  const hash = createHash('sha256')
  const read = path => {
    if (!existsSync(path)) return
    if (statSync(path).isDirectory()) for (const name of readdirSync(path).sort()) read(join(path, name))
    else if (!path.endsWith('.test.ts')) hash.update(path).update(readFileSync(path))
  }
  paths.forEach(read)
  return hash.digest('hex')
}

const age = path => (existsSync(path) ? statSync(path).mtimeMs : 0)

/** Runs a step that everything after it needs. When it fails, it has said why. */
const run = (command, args, options) => {
  const { status } = spawnSync(command, args, { cwd: root, stdio: 'inherit', ...options })
  if (status !== 0) process.exit(1)
}

/** Installs the packages when some are missing: those that build and run Velmora, and for checks the others too. */
export const install = ({ checks = false } = {}) => {
  const hasChecks = existsSync(at('node_modules/vitest'))
  // npm notes there what it has installed.
  const isNew = age(at('node_modules/.package-lock.json')) >= age(at('package-lock.json'))
  if (isNew && (hasChecks || !checks)) return
  console.log('Installing packages…')
  const all = checks || hasChecks ? '' : '--omit=dev'
  // On Windows npm is a script, which only a shell can run.
  run(`npm ci ${all} --no-audit --no-fund --loglevel=error`, [], { shell: true })
}

/** Builds the page and the two programs where their source has changed. */
export const build = () => {
  const sources = 'common page service desktop tools/build package-lock.json README.md vite.config.ts'.split(' ')
  const made = print(...sources.map(name => at(name)))
  const mark = at('dist/.made-from')
  if (existsSync(mark) && readFileSync(mark, 'utf8') === made) return
  console.log('Building…')
  rmSync(mark, { force: true })
  const vite = (...args) =>
    run(process.execPath, [at('node_modules/vite/bin/vite.js'), 'build', '--logLevel', 'warn', '--config', ...args])
  vite('vite.config.ts')
  for (const program of ['service', 'desktop']) vite('tools/build/program.ts', '--mode', program)
  writeFileSync(mark, made)
}

/** Whoever ends npm ends its shell with it, which would leave this program running behind everybody's back. */
export const endWithNpm = () => {
  if (!process.env.npm_lifecycle_event) return
  const shell = process.ppid
  const watch = () => process.ppid !== shell && process.kill(process.pid, 'SIGTERM')
  setInterval(watch, 500).unref()
}

/** Journeys try what was built, so the test runner calls this before them. */
export { build as setup }
