import { createInterface } from 'node:readline'
import { endTree } from './process'

/**
 * A small program beside the desktop's. It is told which programs run, and ends them when nobody else can any more: when the
 * desktop was killed.
 */
let leaders: number[] = []
createInterface({ input: process.stdin })
  .on('line', line => {
    leaders = JSON.parse(line)
  })
  .on('close', async () => {
    await Promise.all(leaders.map(endTree))
    process.exit()
  })
