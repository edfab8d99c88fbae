import { callLocalLLM } from '../chat/client'
import type { ApiMessage } from '../chat/history'
import { fixRequest } from '../chat/request'
import { state } from '../kernel/state'
import type { Thread } from '../threads/thread'

let atHome = new AbortController()

/** Ends what goes on beside at a person's own server: it answers one after the other, and a prompt comes first. */
export const makeWay = () => {
  atHome.abort()
  atHome = new AbortController()
}

/** Whether a side job would hold nobody up. */
export const hasTime = (thread: Thread) => !state.answering || fixRequest(thread).channel === 'cloud'

/**
 * Gives what asks a thread's model for something that nobody waits for. The channel and the model are those of now, however
 * many questions the job has.
 */
export const asideFor = (thread: Thread) => {
  const request = fixRequest(thread)
  const signal = request.channel === 'local' ? atHome.signal : undefined
  return (messages: ApiMessage[]) => callLocalLLM(messages, request, signal)
}
