import { redraw } from '../kernel/markup'
import { accountState } from '../kernel/state'
import type { Thread } from '../threads/thread'

/** What goes on in a thread: a line under its messages that is no part of it, and never stored. */
interface StatusLine {
  thread: Thread
  view: () => unknown
}

const own = accountState(() => ({ statusLines: [] as StatusLine[] }))

export const statusOf = (thread?: Thread) => own.statusLines.filter(line => line.thread === thread)

/** Shows a line until the answered function is called. */
export const showStatus = (line: StatusLine) => {
  own.statusLines.push(line)
  redraw()
  return () => {
    own.statusLines = own.statusLines.filter(one => one !== line)
    redraw()
  }
}
