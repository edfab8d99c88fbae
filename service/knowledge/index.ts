import type { ModelMessage } from '../../common/chat'
import { Refusal } from '../api/refusal'
import type { Backend, Caller } from '../api/route'
import type { Question } from '../models/helpers'
import { tellBefore, textOf, withoutData } from '../models/message'
import type { Models } from '../models/offer'
import { knowledgeFor } from './context'
import type { BaseOwner } from './documents'
import { openProjects } from './projects'
import { addRoutes } from './routes'
import { openTables } from './tables'
import { addUpload } from './upload'

/** Characters of the longest question. What else stands in front of it is read by the model alone. */
const LONGEST = 100_000

/**
 * A question in the person's own words: without data that goes along, and without the name that signs it in a room. Of one
 * with a document in it, what stands behind that.
 */
export const askedIn = (message: ModelMessage) => {
  const text = withoutData(textOf(message)).slice(-LONGEST)
  return text.includes('[Arquivo anexado: ') ? text.slice(-300) : text.replace(/^\[[^\]\n]{1,80}\] /, '')
}

/** Everything that documents and pages taught, by thread and by project, and the way of it into conversations. */
export const openKnowledge = async (backend: Backend, models: Models) => {
  const { store } = backend
  await openTables(store)
  const projects = await openProjects(store)
  addRoutes(backend, projects)
  addUpload(backend, projects, models)

  const basesFor = async (caller: Caller, { threadId, projectId }: Question): Promise<BaseOwner[]> => {
    const bases: BaseOwner[] = threadId === undefined ? [] : [`thread:${caller.uid}:${threadId}`]
    if (!projectId) return bases
    try {
      return [...bases, await projects.baseOf(caller, projectId)]
    } catch (error) {
      // The thread is still linked to a project that was deleted: the conversation goes on without it.
      if (error instanceof Refusal) return bases
      throw error
    }
  }

  return {
    /**
     * Adds what the bases of a conversation know about its last question. `told` is the record that names the documents;
     * `count` notes a reply that has come.
     */
    async join(caller: Caller, request: Question) {
      const { messages } = request
      const questions = messages.filter(({ role }) => role === 'user').slice(-3)
      const bases = request.stream && questions.length ? await basesFor(caller, request) : []
      const { text, sources, answered } = await knowledgeFor(store, bases, questions.map(askedIn))
      tellBefore(messages, text)
      return {
        told: sources.length ? { velmora_knowledge: sources } : undefined,
        async count() {
          for (const base of bases) {
            const helped = answered.includes(base)
            await store.execute(
              `update knowledge_bases set ${helped ? 'hits = hits + 1, last_hit_at = ?' : 'misses = misses + 1'}
                where owner = ?`,
              helped ? [Date.now(), base] : [base],
            )
          }
        },
      }
    },
  }
}
