import type { Translatable } from '../kernel/language'
import { type ChatMessage, newAnswer } from '../threads/message'
import { type RequestError, reasonOf, stoppedText, waitIfClosing } from './errors'
import type { Turn } from './turn'

/**
 * Adds a message whose text comes all at once: it is empty while `work` runs, and then gets the result. After a failure, the text
 * of `failed` counts as the result, so that there is no button to try again.
 */
export const writeAtOnce = (
  turn: Turn,
  work: (message: ChatMessage) => Promise<Partial<ChatMessage>>,
  failed: (reason: string | Translatable) => Partial<ChatMessage>,
) => {
  const message = newAnswer()
  const run = async () => {
    try {
      return await work(message)
    } catch (error) {
      turn.signal.throwIfAborted()
      await waitIfClosing()
      return failed(reasonOf(error as RequestError))
    }
  }
  return turn.write(message, run, { ...message, content: stoppedText() })
}
