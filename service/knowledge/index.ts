import type { ModelMessage } from '../../common/chat'
import { Refusal } from '../api/refusal'
import type { Backend, Caller } from '../api/route'
import type { Question } from '../models/context-sources'
import { insertBeforeQuestion, textOf, withoutPageData } from '../models/message'
import type { Models } from '../models/models'
import { knowledgeFor } from './context'
import type { BaseOwner } from './documents'
import { openProjects } from './projects'
import { addKnowledgeRoutes } from './routes'
import { openTables } from './tables'
import { addUpload } from './upload'

/** Searches use only this many characters from the end of a message. The model reads all of it. */
const MAX_SEARCHED_CHARS = 100_000

/** Begins the list of the files that a prompt is about, right before the person's own words. */
const FILE_LIST = 'Referências de ID neste prompt:\n'
/** Begins the text of an attached file. */
const ATTACHED = '[Arquivo anexado: '

/** Whether a message has files, or names some by their ids or paths. */
export const refersToFiles = (message: ModelMessage) => {
  const text = textOf(message)
  return text.includes(ATTACHED) || text.includes(FILE_LIST)
}

/**
 * The person's own words in a message: without the data in front of them and, in a room, without the sender's name. Of attached
 * files, only the names stay, which often tell what the words are about. Older messages don't list them, so their end counts.
 */
export const ownWordsIn = (message: ModelMessage) => {
  const text = withoutPageData(textOf(message)).slice(-MAX_SEARCHED_CHARS)
  const list = text.lastIndexOf(FILE_LIST)
  if (list >= 0) return text.slice(list + FILE_LIST.length)
  return text.includes(ATTACHED) ? text.slice(-300) : text.replace(/^\[[^\]\n]{1,80}\] /, '')
}

/** The knowledge bases of threads and projects, made from documents and web pages, and their use in conversations. */
export const openKnowledge = async (backend: Backend, models: Models) => {
  const { store } = backend
  await openTables(store)
  const projects = await openProjects(store)
  addKnowledgeRoutes(backend, projects)
  addUpload(backend, projects, models)

  const basesFor = async (caller: Caller, { threadId, projectId }: Question): Promise<BaseOwner[]> => {
    const bases: BaseOwner[] = threadId === undefined ? [] : [`thread:${caller.uid}:${threadId}`]
    if (!projectId) return bases
    try {
      return [...bases, await projects.baseOf(caller, projectId)]
    } catch (error) {
      // The thread may be linked to a project that was deleted or isn't the caller's: the conversation goes on without it.
      if (error instanceof Refusal) return bases
      throw error
    }
  }

  return {
    /**
     * Adds what the bases of a conversation know about its last question. `sourcesRecord` is a record that names the documents.
     * Call `count` once the reply has come, for the statistics of the bases.
     */
    async addPassages(caller: Caller, request: Question) {
      const { messages } = request
      const questions = messages.filter(({ role }) => role === 'user').slice(-3)
      const bases = request.stream && questions.length ? await basesFor(caller, request) : []
      const { text, sources, answered } = await knowledgeFor(store, bases, questions.map(ownWordsIn))
      insertBeforeQuestion(messages, text)
      return {
        sourcesRecord: sources.length ? { velmora_knowledge: sources } : undefined,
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
