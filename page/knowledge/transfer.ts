import { transferKnowledge } from '../../common/knowledge'
import { ask } from '../account/ask'
import { now } from '../kernel/clock'
import { t } from '../kernel/language'
import { newMessage } from '../threads/message'
import { sayIn } from '../threads/say'
import type { Thread } from '../threads/thread'
import { knowledgeId, loadBase, ownBase } from './bases'

/** Tells in a thread what became of an import. */
export const tellImport = (thread: Thread, content: string, room?: string | null) =>
  void sayIn(thread, newMessage({ role: 'ai', content, ts: now() }), room)

/** Gives a thread what another one had learnt, which is found by that number, and tells there whether it came. */
export const takeBase = async (thread: Thread, fromThreadId: number, room?: string | null) => {
  try {
    const { nodes: n, edges: m } = await ask(transferKnowledge, { fromThreadId, toThreadId: knowledgeId(thread) })
    if (n)
      tellImport(thread, t('Base de conhecimento da thread importada: {n} conceitos, {m} relações.', { n, m }), room)
    void loadBase(ownBase(thread))
    return true
  } catch (error) {
    tellImport(thread, t('Base de conhecimento não repassada: ') + (error as Error).message, room)
    return false
  }
}
