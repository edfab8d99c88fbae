import { wordsOf } from '../chat/transcript'
import { t } from '../kernel/language'
import type { ChatMessage } from '../threads/message'
import type { Thread } from '../threads/thread'
import { analyse } from './analysis'
import { knowledgeId } from './bases'
import { takeBase } from './transfer'

const LONGEST = 500_000

/** A conversation as a Markdown document. */
const transcriptOf = (messages: ChatMessage[]) => {
  const text = messages
    .map(message => `## ${message.role === 'user' ? 'Usuário' : 'Assistente'}\n\n${wordsOf(message).trim()}`)
    .join('\n\n')
  return text.length > LONGEST ? `${text.slice(0, LONGEST)}\n\n…(truncado por tamanho)` : text
}

/** Adds the conversation and the knowledge of one thread to the knowledge of another. */
export const learnThread = async (source: Thread, target: Thread, said: ChatMessage[]) => {
  const from = knowledgeId(source)
  // Cards only repeat what comes with the thread's knowledge.
  const spoken = said.filter(({ isHtml }) => !isHtml)
  if (!spoken.length) return takeBase(target, from)
  const name = `Conversa importada - ${(source.title || 'thread').replace(/[\\/:*?"<>|]/g, '-').slice(0, 80)}.md`
  const text = transcriptOf(spoken)
  // The file has no date in it, so that the same conversation stays the same document.
  const file = new File([text], name, { type: 'text/markdown' })
  const head = [
    `# Conversa importada: ${source.title}\n`,
    `- Thread de origem: ${source.title}`,
    `- Importada em: ${new Date().toISOString()}`,
    `- Mensagens: ${spoken.length}`,
  ]
  const conversation = { title: source.title || t('Sem título'), from }
  const learnt = { name, file, docMd: `${head.join('\n')}\n\n${text}`, maxChunks: 40, conversation }
  return !!(await analyse(target, learnt, { scope: 'thread' }))
}
