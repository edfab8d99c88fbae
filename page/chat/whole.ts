import type { Said } from '../kernel/language'
import { type ChatMessage, newAnswer } from '../threads/message'
import { type RequestError, reasonOf, stoppedEarly, unlessClosing } from './errors'
import type { Turn } from './turn'

/**
 * Adds one message that comes as a whole: it stands in the thread while the work runs, and then says what the work gives,
 * or by `failed` why it gave nothing. It answers no prompt, so that nobody can ask for it again.
 */
export const writeWhole = (
  turn: Turn,
  work: (message: ChatMessage) => Promise<Partial<ChatMessage>>,
  failed: (reason: string | Said) => Partial<ChatMessage>,
) => {
  const message = newAnswer()
  const said = async () => {
    try {
      return await work(message)
    } catch (error) {
      turn.signal.throwIfAborted()
      await unlessClosing()
      return failed(reasonOf(error as RequestError))
    }
  }
  return turn.write(message, said, { ...message, content: stoppedEarly() })
}
