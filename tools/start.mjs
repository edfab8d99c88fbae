import { endWithNpm, prepare } from './ready.mjs'

prepare()
endWithNpm()
await import('../dist/service/main.js')
