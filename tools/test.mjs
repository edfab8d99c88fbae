import { spawnSync } from 'node:child_process'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { build, install } from './ready.mjs'

if (!install({ checks: true })) process.exit(1)

// On other systems, a journey that needs a missing program names it.
if (process.getuid?.() === 0 && existsSync('/usr/bin/apt-get'))
  spawnSync('bash', ['tools/programs.sh'], { stdio: 'inherit' })
// Without a language, the browser saves no file under a name with accents.
process.env.LANG ||= 'C.UTF-8'

let passed = 0
let failed = 0

/** Runs a tool from `node_modules`, and returns whether it succeeded. */
const run = (tool, ...args) =>
  spawnSync(process.execPath, [`node_modules/${tool}`, ...args], { stdio: 'inherit' }).status === 0

const check = (name, isGood) => {
  console.log(`${isGood ? '✓' : '✗'} ${name}`)
  if (isGood) passed++
  else failed++
}

check('types', run('typescript/bin/tsc', '--noEmit'))
check('lint and format', run('@biomejs/biome/bin/biome', 'check', '--error-on-warnings'))
build()

const report = 'dist/tests.json'
rmSync(report, { force: true })
const isGood = run('vitest/vitest.mjs', 'run', '--reporter=default', '--reporter=json', `--outputFile=${report}`)
if (existsSync(report)) {
  const { numPassedTests, numFailedTests, numFailedTestSuites, testResults } = JSON.parse(readFileSync(report, 'utf8'))
  passed += numPassedTests
  // A test file that can't be loaded counts as a failure, though none of its tests has failed.
  failed += numFailedTests || (isGood ? 0 : Math.max(numFailedTestSuites, 1))
  const missing = testResults.flatMap(({ assertionResults }) => assertionResults.map(({ meta }) => meta?.missing))
  for (const program of new Set(missing))
    if (program) console.log(`Not tried, since it isn't installed here: ${program}`)
} else failed++

console.log(`${passed} passed, ${failed} failed`)
process.exit(failed ? 1 : 0)
