import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'

const [major, minor] = process.versions.node.split('.').map(Number)
if (major < 20 || (major === 20 && minor < 19)) {
  console.error(
    `Velmora needs Node 20.19 or newer, and this is ${process.versions.node}. Get one from https://nodejs.org.`,
  )
  process.exit(1)
}

process.chdir(join(import.meta.dirname, '..'))

const hashOf = (...paths) => {
  const hash = createHash('sha256')
  const read = path => {
    if (!existsSync(path)) return
    if (statSync(path).isDirectory()) for (const name of readdirSync(path).sort()) read(join(path, name))
    else if (!path.endsWith('.test.ts')) hash.update(path).update(readFileSync(path))
  }
  paths.forEach(read)
  return hash.digest('hex')
}

const modifiedAt = path => (existsSync(path) ? statSync(path).mtimeMs : 0)

/**
 * Installs the packages if they are missing or outdated; those for tests only with `checks`. The old packages are replaced once
 * all new ones have arrived. Returns false if that failed, after npm has printed why.
 */
export const install = ({ checks = false } = {}) => {
  const hasChecks = existsSync('node_modules/vitest')
  // npm writes this file at the end of an installation.
  const isUpToDate = modifiedAt('node_modules/.package-lock.json') >= modifiedAt('package-lock.json')
  if (isUpToDate && (hasChecks || !checks)) return true
  console.log('Installing packages…')
  const omit = checks || hasChecks ? '' : '--omit=dev'
  const staging = 'dist/packages'
  rmSync(staging, { recursive: true, force: true })
  mkdirSync(staging, { recursive: true })
  for (const name of ['package.json', 'package-lock.json', '.npmrc'])
    if (existsSync(name)) copyFileSync(name, join(staging, name))
  // On Windows npm is a script, which only a shell can run.
  const command = `npm ci ${omit} --no-audit --no-fund --loglevel=error`
  const { status } = spawnSync(command, [], { cwd: staging, stdio: 'inherit', shell: true })
  if (status === 0) {
    if (existsSync('node_modules')) renameSync('node_modules', join(staging, 'before'))
    renameSync(join(staging, 'node_modules'), 'node_modules')
  }
  rmSync(staging, { recursive: true, force: true })
  return status === 0
}

/** Holds a hash of the sources, and exists only if the build is complete. */
const buildHashFile = 'dist/.made-from'

/** Builds the page, the service and the desktop if their sources have changed. */
export const build = () => {
  const sources = 'common page service desktop tools/build package-lock.json README.md vite.config.ts'.split(' ')
  const hash = hashOf(...sources)
  if (existsSync(buildHashFile) && readFileSync(buildHashFile, 'utf8') === hash) return
  console.log('Building…')
  rmSync(buildHashFile, { force: true })
  const vite = (...args) => {
    const tool = ['node_modules/vite/bin/vite.js', 'build', '--logLevel', 'warn', '--config', ...args]
    // Vite has printed why.
    if (spawnSync(process.execPath, tool, { stdio: 'inherit' }).status !== 0) process.exit(1)
  }
  vite('vite.config.ts')
  for (const program of ['service', 'desktop']) vite('tools/build/program.ts', '--mode', program)
  writeFileSync(buildHashFile, hash)
}

/** Installs and builds. If the packages of an update can't be fetched, the version from before starts. */
export const prepare = () => {
  if (install()) return build()
  if (!existsSync(buildHashFile)) process.exit(1)
  console.log('The packages of the new version could not be fetched: the one from before starts.')
}

/** Ends this program when npm is ended: that only ends the shell between them, and would leave this program running unseen. */
export const endWithNpm = () => {
  if (!process.env.npm_lifecycle_event) return
  const shell = process.ppid
  const watch = () => process.ppid !== shell && process.kill(process.pid, 'SIGTERM')
  setInterval(watch, 500).unref()
}

/** Vitest calls this before the journeys, which test the build. */
export { build as setup }
