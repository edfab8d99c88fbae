import { redraw } from '../kernel/markup'
import { newMessage } from '../threads/message'
import { stoppedEarly, unlessClosing } from './errors'
import type { Turn } from './turn'

/**
 * Adds one message that comes as a whole: it stands in the thread while the work runs, and then says what the work gives,
 * or by `failed` why it gave nothing.
 */
export const writeWhole = async (turn: Turn, work: () => Promise<string>, failed: (reason: string) => string) => {
  const { thread } = turn
  const message = newMessage({ role: 'ai', content: '', ts: Date.now() })
  thread.messages.push(message)
  turn.open(message, () => ({ ...message, content: stoppedEarly() }))
  redraw()
  const content = await work().catch(async error => {
    if (turn.signal.aborted) return stoppedEarly()
    await unlessClosing()
    return failed(error.message)
  })
  if (!turn.stands()) return
  turn.close(message)
  message.content = content
  // A newer copy of the thread may have come from elsewhere without it.
  if (!thread.messages.includes(message)) thread.messages.push(message)
}
