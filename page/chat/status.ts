import { redraw } from '../kernel/markup'
import { ownState } from '../kernel/state'
import type { Thread } from '../threads/thread'

/** What goes on in a thread: a line under its messages that is no part of it, and never stored. */
interface StatusLine {
  thread: Thread
  view: () => unknown
}

const own = ownState('statusLines', () => ({ all: [] as StatusLine[] }))

export const statusOf = (thread?: Thread) => own.all.filter(line => line.thread === thread)

/** Shows a line until the answered function is called. */
export const showStatus = (line: StatusLine) => {
  own.all.push(line)
  redraw()
  return () => {
    own.all = own.all.filter(one => one !== line)
    redraw()
  }
}
