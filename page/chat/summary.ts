import { withoutMarkers } from '../content/markers'
import { redraw } from '../kernel/markup'
import type { ChatMessage } from '../threads/message'
import { saveThread } from '../threads/store'
import type { Thread } from '../threads/thread'
import { aiLangSuffix } from './reply-language'

/** Shorter replies need none. */
const SHORTEST = 180
const REQUEST = 300
const REPLY = 2000
const LONGEST = 240

const question = (request: string, reply: string) =>
  `Resuma em UMA frase curta (no máximo 20 palavras) o que a resposta abaixo entregou, como um resumo corrido do que foi respondido, para a pessoa acompanhar. Devolva só a frase, sem marcadores, aspas ou tópicos.\n\n${
    request ? `Pedido do usuário: ${request.slice(0, REQUEST)}\n\n` : ''
  }Resposta da IA:\n${reply.slice(0, REPLY)}${aiLangSuffix()}`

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
 * Adds one sentence about a finished reply when the model gave none itself. `ask` sends a single prompt to the model
 * over the channel that the reply came from. Nobody waits for it, and a failure leaves the reply as it is.
 */
export const maybeGenerateResumo = async (
  thread: Thread,
  message: ChatMessage,
  ask: (prompt: string) => Promise<string>,
): Promise<void> => {
  const { content = '' } = message
  if (!needsSummary(message)) return
  const asked = thread.messages
    .slice(0, thread.messages.indexOf(message))
    .findLast(({ role, isHtml, content }) => role === 'user' && !isHtml && content?.trim())
  const answer = await ask(question(asked?.content ?? '', content)).catch(() => '')
  const summary = withoutMarkers(answer)
    .replace(/^["'\s-]+|["'\s]+$/g, '')
    .slice(0, LONGEST)
  // Meanwhile the reply may have been asked for again, or another device may have summed it up.
  if (!summary || message.content !== content || !needsSummary(message) || !thread.messages.includes(message)) return
  message.resumo = summary
  redraw()
  await saveThread(thread)
}
