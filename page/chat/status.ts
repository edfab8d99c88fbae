import { redraw } from '../kernel/markup'
import { ownState } from '../kernel/state'
import type { Thread } from '../threads/thread'

/** A line below a thread's messages that says what is going on. It is never stored. */
interface StatusLine {
  thread: Thread
  view: () => unknown
}

const own = ownState('statusLines', () => ({ all: [] as StatusLine[] }))

export const statusOf = (thread?: Thread) => own.all.filter(line => line.thread === thread)

/** Shows a line, and returns a function that removes it. */
export const showStatus = (line: StatusLine) => {
  own.all.push(line)
  redraw()
  return () => {
    own.all = own.all.filter(one => one !== line)
    redraw()
  }
}
