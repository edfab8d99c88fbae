import type { ModelMessage } from '../../common/chat'
import type { Caller } from '../api/route'

/* The features that add something to a question before a model reads it. This folder knows them by these types alone. */

export interface Question {
  stream: boolean
  threadId?: number
  projectId?: string
  messages: ModelMessage[]
}

/** Looks things up in people's own documents. */
export interface Knowledge {
  /**
   * Adds passages to `question.messages`. `sourcesRecord` is a record that tells the person which documents they are from. Call
   * `count` once the reply has come, for the statistics of the knowledge bases.
   */
  addPassages(caller: Caller, question: Question): Promise<{ sourcesRecord?: object; count(): Promise<unknown> }>
}

/** The instructions for all conversations of an organisation, or with null the platform's own. */
export interface Instructions {
  for(orgId: string | null): Promise<string>
}

export interface WebSearch {
  /**
   * Searches for the last question. `sourcesRecord` is a record that tells the person which pages were found. Null if none were.
   */
  about(messages: ModelMessage[], signal: AbortSignal): Promise<{ text: string; sourcesRecord: object } | null>
  /** Searches for `query` as it is. */
  find(query: string, signal: AbortSignal): Promise<{ title: string; url: string; content: string }[]>
}
