import type { ToolCall } from '../../../common/calls'
import { newId } from '../id'
import { blankSession, type Session } from '../session'
import type { Known } from '../writing'
import { newTrajectory } from './trajectory'

/** A turn of the conversation, as the model gets it again. */
export type Entry =
  | { role: 'user'; content: string }
  | {
      role: 'assistant'
      content: string
      tool_calls?: ToolCall[]
      /** What else its vendor wants to have back, and the model that it came from: no other one gets it. */
      back?: Record<string, unknown>
      from?: string
      /** It had more to say: the part of the conversation that its next words join. */
      goesOn?: string
    }
  | { role: 'tool'; tool_call_id: string; content: string }

export interface HarnessSession extends Session {
  /** Every call of a tool in it has its result, except in the very moment of a turn that runs. */
  history: Entry[]
  /** Ends the turn that runs; null between two. */
  running: AbortController | null
  /** The tool at work. `end` stops it, and only it. */
  calling: { tool: string; end: AbortController } | null
  trajectory: ReturnType<typeof newTrajectory>
  known: Known
  /** Its edits of files that it knew: the text before each, the new piece, and the text after it. */
  edits: [before: string, piece: string, after: string][]
  /** Places of files that it knows, but whose text its model had no longer as a whole when it was last asked. */
  cut: Set<string>
}

export const newSession = (dir: string, modelo: string): HarnessSession => ({
  ...blankSession(newId('hars'), dir, modelo),
  history: [],
  running: null,
  calling: null,
  trajectory: newTrajectory(),
  known: new Map(),
  edits: [],
  cut: new Set(),
})
