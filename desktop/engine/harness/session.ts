import type { ToolCall } from '../../../common/calls'
import type { EngineEvent, EngineMessage, OfTurn } from '../../../common/coding'
import type { Asker } from '../asking'
import { newId } from '../id'
import type { Known } from '../writing'
import { newTrajectory, type Trajectory } from './trajectory'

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
      /** When its turn ended. */
      completed?: number
    }
  | { role: 'tool'; tool_call_id: string; content: string }

/** One conversation with the agent, in one project's folder. */
export interface Session extends Asker {
  dir: string
  modelo: string
  /** Every call of a tool in it has its result, except in the very moment of a turn that runs. */
  history: Entry[]
  /** Ends the turn that runs; null between two. */
  running: AbortController | null
  /** What the model is saying, with all of each part so far. */
  saying: () => EngineEvent[]
  /** The tool at work. `end` stops it, and only it. */
  calling: { tool: string; end: AbortController } | null
  trajectory: Trajectory
  known: Known
}

export const newSession = (dir: string, modelo: string): Session => ({
  id: newId('hars'),
  dir,
  modelo,
  history: [],
  running: null,
  turno: 0,
  allowed: new Map(),
  own: new Set(),
  waiting: new Map(),
  saying: () => [],
  calling: null,
  trajectory: newTrajectory(),
  known: new Map(),
})

export const turnOf = ({ id, turno }: Session): OfTurn => ({ sessionID: id, turno })

/** What the person and the agent said to each other. */
export const messagesOf = ({ history, running }: Session): EngineMessage[] =>
  history.flatMap(entry => {
    if (entry.role === 'tool') return []
    const message: EngineMessage = { type: entry.role, content: [{ type: 'text', text: entry.content }] }
    if (entry.role === 'assistant' && entry.completed && !running) message.time = { completed: entry.completed }
    return [message]
  })
