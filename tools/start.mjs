import { endWithNpm, prepare, root } from './ready.mjs'

process.chdir(root)
prepare()
endWithNpm()
await import('../dist/service/main.js')
