import { fixRequest, type ModelRequest } from '../chat/request'
import { state } from '../kernel/state'
import type { Thread } from '../threads/thread'

let atHome = new AbortController()

/** Stops side jobs, such as summaries, at the person's own model server: it does one job at a time, and prompts come first. */
export const makeWay = () => {
  atHome.abort()
  atHome = new AbortController()
}

/** The signal that `makeWay` aborts; undefined for cloud models, which a side job doesn't slow down. */
export const endOf = ({ channel }: ModelRequest) => (channel === 'local' ? atHome.signal : undefined)

/** Whether a side job can start without delaying an answer. */
export const hasTime = (thread: Thread) => !state.answering || fixRequest(thread).channel === 'cloud'
