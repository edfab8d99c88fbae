import type { ToolCall } from '../../../common/calls'
import type { KnownFiles } from '../file-changes'
import { newId } from '../id'
import { blankSession, type Session } from '../session'
import { newTrajectory } from './trajectory'

/** A message of the conversation, from which `messagesForModel` makes the messages of each request. */
export type HistoryEntry =
  | { role: 'user'; content: string }
  | {
      role: 'assistant'
      content: string
      tool_calls?: ToolCall[]
      /** Further fields that the vendor wants back, and the model that wrote them. No other model gets them. */
      back?: Record<string, unknown>
      from?: string
      /** Set if the answer was cut off: the id of the part that its continuation belongs to. */
      unfinishedPartId?: string
    }
  | { role: 'tool'; tool_call_id: string; content: string }

export interface HarnessSession extends Session {
  /** Each call of a tool has its result here, except while a turn is running it. */
  history: HistoryEntry[]
  /** Aborts the running turn; null between turns. */
  runningTurn: AbortController | null
  /** The running tool. `end` aborts the tool, but not the turn. */
  runningTool: { tool: string; end: AbortController } | null
  trajectory: ReturnType<typeof newTrajectory>
  knownFiles: KnownFiles
  /** The agent's edits of files that it knew as a whole: the file's old text, the new piece, and the file's new text. */
  edits: [before: string, piece: string, after: string][]
  /** Paths of files that the agent knows, but whose whole text was missing in the latest request to the model. */
  forgottenFiles: Set<string>
}

export const newSession = (dir: string, modelo: string): HarnessSession => ({
  ...blankSession(newId('hars'), dir, modelo),
  history: [],
  runningTurn: null,
  runningTool: null,
  trajectory: newTrajectory(),
  knownFiles: new Map(),
  edits: [],
  forgottenFiles: new Set(),
})
