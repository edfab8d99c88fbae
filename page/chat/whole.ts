import { now } from '../kernel/clock'
import { type ChatMessage, newMessage } from '../threads/message'
import { stoppedEarly, unlessClosing } from './errors'
import type { Turn } from './turn'

/**
 * Adds one message that comes as a whole: it stands in the thread while the work runs, and then says what the work gives,
 * or by `failed` why it gave nothing. It answers no prompt, so that nobody can ask for it again.
 */
export const writeWhole = (
  turn: Turn,
  work: (message: ChatMessage) => Promise<string>,
  failed: (reason: string) => string,
) => {
  const message = newMessage({ role: 'ai', content: '', ts: now() })
  const said = async () => {
    try {
      return await work(message)
    } catch (error) {
      turn.signal.throwIfAborted()
      await unlessClosing()
      return failed((error as Error).message)
    }
  }
  return turn.write(message, async () => ({ content: await said() }), { ...message, content: stoppedEarly() })
}
