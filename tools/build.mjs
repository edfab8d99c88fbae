import { build, install } from './ready.mjs'

if (!install()) process.exit(1)
build()
