import type { ModelMessage } from '../../common/chat'
import type { Caller } from '../api/route'

/** What a question brings along before a model reads it, as far as the conversation needs to know. */

export interface Question {
  stream: boolean
  threadId?: number
  projectId?: string
  messages: ModelMessage[]
}

/** What people's own documents say. */
export interface Knowledge {
  /** Adds it to the conversation. `told` is the record that names the documents; `count` notes a reply that has come. */
  join(caller: Caller, question: Question): Promise<{ told?: object; count(): Promise<unknown> }>
}

/** What somebody's conversations follow, by their organisation. */
export interface Instructions {
  for(orgId: string | null): Promise<string>
}

/** What the web says. */
export interface WebSearch {
  /** About the last question of a conversation, with the record that names the pages; null for nothing. */
  about(messages: ModelMessage[], signal: AbortSignal): Promise<{ text: string; told: object } | null>
  /** About a search that somebody else thought of. */
  find(query: string, signal: AbortSignal): Promise<{ title: string; url: string; content: string }[]>
}
