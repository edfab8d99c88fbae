import { redraw } from '../kernel/markup'
import { ownState } from '../kernel/state'
import type { Thread } from '../threads/thread'

/** A line below a thread's messages that says what is going on. It is never stored. */
interface StatusLine {
  thread: Thread
  view: () => unknown
}

const moduleState = ownState('statusLines', () => ({ all: [] as StatusLine[] }))

export const statusOf = (thread?: Thread) => moduleState.all.filter(line => line.thread === thread)

/** Shows a line, and returns a function that removes it. */
export const showStatus = (line: StatusLine) => {
  moduleState.all.push(line)
  redraw()
  return () => {
    moduleState.all = moduleState.all.filter(one => one !== line)
    redraw()
  }
}
