import { type ModelRequest, requestFor } from '../chat/request'
import { state } from '../kernel/state'
import type { Thread } from '../threads/thread'

let localSideJobs = new AbortController()

/** Stops side jobs, such as summaries, at the person's own model server: it does one job at a time, and prompts come first. */
export const stopLocalSideJobs = () => {
  localSideJobs.abort()
  localSideJobs = new AbortController()
}

/** The signal that `stopLocalSideJobs` aborts; undefined for cloud models, which a side job doesn't slow down. */
export const sideJobSignal = ({ channel }: ModelRequest) => (channel === 'local' ? localSideJobs.signal : undefined)

/** Whether a side job can start without delaying an answer. */
export const maySideJobStart = (thread: Thread) => !state.answering || requestFor(thread).channel === 'cloud'
