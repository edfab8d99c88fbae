import { createInterface } from 'node:readline'
import { endMarkedProcesses, endProcessTree, type Program } from './process'

/**
 * A watchdog process. The desktop program writes its running programs to stdin. When it is killed, stdin closes, and this process
 * ends them.
 */
let programs: Pick<Program, 'pid' | 'mark'>[] = []
createInterface({ input: process.stdin })
  .on('line', line => {
    programs = JSON.parse(line)
  })
  .on('close', async () => {
    await Promise.all(
      programs.map(async ({ pid, mark }) => {
        if (pid) await endProcessTree(pid)
        if (mark) await endMarkedProcesses(mark)
      }),
    )
    process.exit()
  })
