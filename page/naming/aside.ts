import { fixRequest, type ModelRequest } from '../chat/request'
import { state } from '../kernel/state'
import type { Thread } from '../threads/thread'

let atHome = new AbortController()

/** Ends what goes on beside at a person's own server: it answers one after the other, and a prompt comes first. */
export const makeWay = () => {
  atHome.abort()
  atHome = new AbortController()
}

/** What ends a side job: it may not stand in the way of a prompt. */
export const endOf = ({ channel }: ModelRequest) => (channel === 'local' ? atHome.signal : undefined)

/** Whether a side job would hold nobody up. */
export const hasTime = (thread: Thread) => !state.answering || fixRequest(thread).channel === 'cloud'
