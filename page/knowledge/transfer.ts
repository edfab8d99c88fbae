import { transferKnowledge } from '../../common/knowledge'
import { ask } from '../account/ask'
import { type RequestError, reasonOf } from '../chat/errors'
import type { Said } from '../kernel/language'
import { newAnswer, saying } from '../threads/message'
import { sayIn } from '../threads/say'
import type { Thread } from '../threads/thread'
import { knowledgeId, loadBase, ownBase } from './bases'

/** Tells in a thread what became of an import. */
export const tellImport = (thread: Thread, told: Said, room?: string | null) =>
  void sayIn(thread, newAnswer(saying(told)), room)

/** Gives a thread what another one had learnt, which is found by that number, and tells there whether it came. */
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
