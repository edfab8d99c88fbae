import { resolve } from 'node:path'
import { runnerImport } from 'vite'
import { build, install } from './ready.mjs'

if (!install()) process.exit(1)
build()

/** `npm run bench` runs all benchmarks, `npm run bench render` only that one. */
const names = process.argv.slice(2)
for (const name of names.length
  ? names
  : ['render', 'grid', 'start', 'desktop', 'coding', 'relay', 'crowd', 'finding', 'agent']) {
  console.log(`\n${name}`)
  const { module } = await runnerImport(resolve(`tools/bench/${name}.ts`))
  await module.default()
}
process.exit(0)
