import { transferKnowledge } from '../../common/knowledge'
import { ask } from '../account/ask'
import { wordsOf } from '../chat/transcript'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { type ChatMessage, newMessage } from '../threads/message'
import { saveThread } from '../threads/store'
import type { Thread } from '../threads/thread'
import { analyse } from './analysis'
import { knowledgeId, loadBase, ownBase } from './bases'

const LONGEST = 500_000

/** A conversation as a document. */
const transcriptOf = (messages: ChatMessage[]) => {
  const text = messages
    .map(message => `## ${message.role === 'user' ? 'Usuário' : 'Assistente'}\n\n${wordsOf(message).trim()}`)
    .join('\n\n')
  return text.length > LONGEST ? `${text.slice(0, LONGEST)}\n\n…(truncado por tamanho)` : text
}

/** Tells in a thread what became of an import. */
const tell = (thread: Thread, content: string) => {
  thread.messages.push(newMessage({ role: 'ai', content, ts: Date.now() }))
  void saveThread(thread)
  redraw()
}

/** Has a thread learn what was said in another one, and what that one had learnt itself. */
export const learnThread = async (source: Thread, target: Thread, said: ChatMessage[]) => {
  // Cards tell what the base knows.
  const spoken = said.filter(({ isHtml }) => !isHtml)
  if (spoken.length) {
    const name = `Conversa importada - ${(source.title || 'thread').replace(/[\\/:*?"<>|]/g, '-').slice(0, 80)}.md`
    const text = transcriptOf(spoken)
    // Without the date, so that the same conversation is the same document.
    const file = new File([text], name, { type: 'text/markdown' })
    const head = [
      `# Conversa importada: ${source.title}\n`,
      `- Thread de origem: ${source.title}`,
      `- Importada em: ${new Date().toISOString()}`,
      `- Mensagens: ${spoken.length}`,
    ]
    const docMd = `${head.join('\n')}\n\n${text}`
    const failed = (erro: string) => tell(target, t('Erro ao importar a thread: {erro}', { erro }))
    const conversation = source.title || t('Sem título')
    const learnt = await analyse(
      target,
      { name, file, docMd, maxChunks: 40, conversation, failed },
      { scope: 'thread' },
    )
    if (!learnt) return false
  }
  try {
    const ids = { fromThreadId: knowledgeId(source), toThreadId: knowledgeId(target) }
    const { nodes: n, edges: m } = await ask(transferKnowledge, ids)
    if (n) tell(target, t('Base de conhecimento da thread importada: {n} conceitos, {m} relações.', { n, m }))
    void loadBase(ownBase(target))
  } catch (error) {
    tell(target, t('Base de conhecimento não repassada: ') + (error as Error).message)
  }
  return true
}
