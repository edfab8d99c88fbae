import { PROMPT_CHARS, REPLY_CHARS } from '../../common/side-jobs'
import { beginning } from '../../common/text'
import { withoutMarkers } from '../content/markers'
import { type ChatMessage, isPrompt } from '../threads/message'
import { saveThread } from '../threads/store'
import type { Thread } from '../threads/thread'

/** Shorter replies need no summary. */
const MIN_REPLY_CHARS = 180
const MAX_SUMMARY_CHARS = 240

const needsSummary = ({ role, isHtml, isStreaming, resumo, content = '' }: ChatMessage) => {
  const text = content.replace(/\s+/g, ' ').trim()
  return (
    role === 'ai' &&
    !isHtml &&
    !isStreaming &&
    !resumo &&
    !/\[\[RESUMO\]\]/i.test(content) &&
    text.length >= MIN_REPLY_CHARS &&
    !/^(?:⚠\uFE0F|Erro ao conectar)/.test(text)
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
  const prompt = thread.messages
    .slice(0, thread.messages.indexOf(message))
    .findLast(one => isPrompt(one) && !one.isHtml && one.content?.trim())
  const asked = beginning(prompt?.content ?? '', PROMPT_CHARS)
  const answer = await ask(asked, beginning(content, REPLY_CHARS)).catch(() => '')
  const summary = beginning(withoutMarkers(answer).replace(/^["'\s-]+|["'\s]+$/g, ''), MAX_SUMMARY_CHARS)
  // Meanwhile the reply may have been replaced, or another device may have added a summary.
  if (!summary || message.content !== content || !needsSummary(message) || !thread.messages.includes(message)) return
  message.resumo = summary
  await saveThread(thread)
}
