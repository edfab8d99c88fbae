import { PROMPT, REPLY } from '../../common/asides'
import { withoutMarkers } from '../content/markers'
import type { ChatMessage } from '../threads/message'
import { saveThread } from '../threads/store'
import type { Thread } from '../threads/thread'

/** Shorter replies need no summary. */
const SHORTEST = 180
const LONGEST = 240

const needsSummary = ({ role, isHtml, isStreaming, resumo, content = '' }: ChatMessage) => {
  const words = content.replace(/\s+/g, ' ').trim()
  return (
    role === 'ai' &&
    !isHtml &&
    !isStreaming &&
    !resumo &&
    !/\[\[RESUMO\]\]/i.test(content) &&
    words.length >= SHORTEST &&
    !/^(?:⚠\uFE0F|Erro ao conectar)/.test(words)
  )
}

/**
 * Adds a summary of one sentence to a complete reply that has none. `ask` has the model write it, over the channel that the reply
 * came from. If that fails, the reply stays as it is.
 */
export const maybeGenerateResumo = async (
  thread: Thread,
  message: ChatMessage,
  ask: (request: string, reply: string) => Promise<string>,
): Promise<void> => {
  const { content = '' } = message
  if (!needsSummary(message)) return
  const asked = thread.messages
    .slice(0, thread.messages.indexOf(message))
    .findLast(({ role, isHtml, content }) => role === 'user' && !isHtml && content?.trim())
  const answer = await ask((asked?.content ?? '').slice(0, PROMPT), content.slice(0, REPLY)).catch(() => '')
  const summary = withoutMarkers(answer)
    .replace(/^["'\s-]+|["'\s]+$/g, '')
    .slice(0, LONGEST)
  // Meanwhile the reply may have been replaced, or another device may have added a summary.
  if (!summary || message.content !== content || !needsSummary(message) || !thread.messages.includes(message)) return
  message.resumo = summary
  await saveThread(thread)
}
