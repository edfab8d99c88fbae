import { copyThreadKnowledge } from '../../common/knowledge'
import { callService } from '../account/call-service'
import { type RequestError, reasonOf } from '../chat/errors'
import type { Translatable } from '../kernel/language'
import { newAnswer, translatableContent } from '../threads/message'
import { putMessage } from '../threads/put-message'
import type { Thread } from '../threads/thread'
import { knowledgeId, loadBase, ownBase } from './bases'

/** Adds a message to a thread that says how an import ended. */
export const reportImport = (thread: Thread, text: Translatable, room?: string | null) =>
  void putMessage(thread, newAnswer(translatableContent(text)), room)

/**
 * Copies another thread's knowledge, by its `knowledgeId`, to `thread`. A message there says how that went, unless there was
 * nothing to copy.
 */
export const copyKnowledge = async (thread: Thread, fromThreadId: number, room?: string | null) => {
  try {
    const { nodes: n, edges: m } = await callService(copyThreadKnowledge, {
      fromThreadId,
      toThreadId: knowledgeId(thread),
    })
    if (n)
      reportImport(
        thread,
        { text: 'Base de conhecimento da thread importada: {n} conceitos, {m} relações.', values: { n, m } },
        room,
      )
    void loadBase(ownBase(thread))
    return true
  } catch (error) {
    const values = { erro: reasonOf(error as RequestError) }
    reportImport(thread, { text: 'Base de conhecimento não repassada: {erro}', values }, room)
    return false
  }
}
