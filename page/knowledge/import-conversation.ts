import { beginning } from '../../common/text'
import { messageText } from '../chat/transcript'
import { now } from '../kernel/clock'
import { t } from '../kernel/language'
import type { ChatMessage } from '../threads/message'
import type { Thread } from '../threads/thread'
import { analyse } from './analysis'
import { knowledgeId } from './bases'
import { copyKnowledge } from './copy-knowledge'

const MAX_TRANSCRIPT_CHARS = 500_000

/** A conversation as a Markdown document. */
const transcriptOf = (messages: ChatMessage[]) => {
  const text = messages
    .map(message => `## ${message.role === 'user' ? 'Usuário' : 'Assistente'}\n\n${messageText(message).trim()}`)
    .join('\n\n')
  return text.length > MAX_TRANSCRIPT_CHARS
    ? `${beginning(text, MAX_TRANSCRIPT_CHARS)}\n\n…(truncado por tamanho)`
    : text
}

/** Adds the conversation and the knowledge of one thread to the knowledge of another. */
export const importConversation = async (source: Thread, target: Thread, messages: ChatMessage[]) => {
  const from = knowledgeId(source)
  // Cards repeat what comes with the thread's knowledge, and plans are left out, too.
  const spoken = messages.filter(({ isHtml }) => !isHtml)
  if (!spoken.length) return copyKnowledge(target, from)
  const name = `Conversa importada - ${(source.title || 'thread').replace(/[\\/:*?"<>|]/g, '-').slice(0, 80)}.md`
  const text = transcriptOf(spoken)
  // The file has no date in it, so that the same conversation stays the same document.
  const file = new File([text], name, { type: 'text/markdown' })
  const head = [
    `# Conversa importada: ${source.title}\n`,
    `- Thread de origem: ${source.title}`,
    `- Importada em: ${new Date(now()).toISOString()}`,
    `- Mensagens: ${spoken.length}`,
  ]
  const conversation = { title: source.title || t('Sem título'), from }
  // The conversation as it is now takes the place of what was imported of it before, unless something else has the same text.
  const cards = target.messages.flatMap(({ isAnalysis, analysis }) => (isAnalysis && analysis?.key ? analysis : []))
  const others = new Set(cards.filter(card => card.from !== from).map(({ key }) => key))
  const replaces = cards.map(({ key }) => key!).filter(key => !others.has(key))
  const transcript = { name, file, docMd: `${head.join('\n')}\n\n${text}`, maxChunks: 40, conversation, replaces }
  return !!(await analyse(target, transcript, { scope: 'thread' }))
}
