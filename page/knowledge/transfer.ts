import { transferKnowledge } from '../../common/knowledge'
import { ask } from '../account/ask'
import { type RequestError, reasonOf } from '../chat/errors'
import type { Said } from '../kernel/language'
import { newAnswer, saying } from '../threads/message'
import { sayIn } from '../threads/say'
import type { Thread } from '../threads/thread'
import { knowledgeId, loadBase, ownBase } from './bases'

/** Adds a message to a thread that says how an import ended. */
export const tellImport = (thread: Thread, told: Said, room?: string | null) =>
  void sayIn(thread, newAnswer(saying(told)), room)

/** Copies another thread's knowledge, by its `knowledgeId`, to `thread`, and says there whether that worked. */
export const takeBase = async (thread: Thread, fromThreadId: number, room?: string | null) => {
  try {
    const { nodes: n, edges: m } = await ask(transferKnowledge, { fromThreadId, toThreadId: knowledgeId(thread) })
    if (n)
      tellImport(
        thread,
        { text: 'Base de conhecimento da thread importada: {n} conceitos, {m} relações.', values: { n, m } },
        room,
      )
    void loadBase(ownBase(thread))
    return true
  } catch (error) {
    const values = { erro: reasonOf(error as RequestError) }
    tellImport(thread, { text: 'Base de conhecimento não repassada: {erro}', values }, room)
    return false
  }
}
