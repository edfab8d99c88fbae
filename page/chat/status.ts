import { redraw } from '../kernel/markup'
import { accountState, state } from '../kernel/state'
import type { Thread } from '../threads/thread'

/** What goes on in a thread: a line under its messages that is no part of it, and never stored. */
export interface StatusLine {
  thread: Thread
  view: () => unknown
}

declare module '../kernel/state' {
  interface State {
    statusLines: StatusLine[]
  }
}
accountState(() => ({ statusLines: [] }))

export const statusOf = (thread?: Thread) => state.statusLines.filter(line => line.thread === thread)

/** Shows a line until the answered function is called. */
export const showStatus = (line: StatusLine) => {
  state.statusLines.push(line)
  redraw()
  return () => {
    state.statusLines = state.statusLines.filter(one => one !== line)
    redraw()
  }
}
