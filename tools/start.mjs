import { build, endWithNpm, install, root } from './ready.mjs'

process.chdir(root)
install()
build()
endWithNpm()
await import('../dist/service/main.js')
