import { createInterface } from 'node:readline'
import { endMarked, endTree, type Program } from './process'

/**
 * A small program beside the desktop's. It is told which programs run, and ends them when nobody else can any more: when the
 * desktop was killed.
 */
let programs: Pick<Program, 'pid' | 'mark'>[] = []
createInterface({ input: process.stdin })
  .on('line', line => {
    programs = JSON.parse(line)
  })
  .on('close', async () => {
    await Promise.all(
      programs.map(async ({ pid, mark }) => {
        if (pid) await endTree(pid)
        if (mark) await endMarked(mark)
      }),
    )
    process.exit()
  })
