import { build, install, root } from './ready.mjs'

process.chdir(root)
install()
build()
await import('../dist/desktop/main.js')
