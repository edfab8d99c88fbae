import { endWithNpm, prepare } from './ready.mjs'

prepare()
endWithNpm()
await import('../dist/desktop/main.js')
