import { join } from 'node:path'
import { runnerImport } from 'vite'
import { build, install, root } from './ready.mjs'

process.chdir(root)
if (!install()) process.exit(1)
build()

/** `npm run bench` measures everything, `npm run bench render` one thing. */
const names = process.argv.slice(2)
for (const name of names.length
  ? names
  : ['render', 'grid', 'start', 'desktop', 'coding', 'relay', 'crowd', 'finding', 'agent']) {
  console.log(`\n${name}`)
  const { module } = await runnerImport(join(root, `tools/bench/${name}.ts`))
  await module.default()
}
process.exit(0)
