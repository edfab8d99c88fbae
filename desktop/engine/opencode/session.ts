import type { EngineError } from '../../../common/coding'
import type { newThoughtSplitter } from '../../../common/thoughts'
import type { AnswerStream } from '../answer-stream'
import type { TurnContext } from '../permissions'
import { blankSession, type Session } from '../session'

/** A part of an answer that is being written. */
export interface OpenPart {
  kind: 'text' | 'reasoning'
  messageID: string
  splitter: ReturnType<typeof newThoughtSplitter>
  stream: AnswerStream
}

/** What the engine knows of a session in opencode. */
export interface OpencodeSession extends Session {
  /** `sent` until opencode begins with the prompt. Events before that belong to the previous turn. */
  state: 'idle' | 'sent' | 'busy'
  /** Aborted when the latest turn ends, which withdraws its questions to the person. */
  turn: AbortController
  /** The error with which the running turn will end. */
  failure: EngineError | null
  /** The error of a conversation that is too long, until opencode has shortened it. */
  overflow: EngineError | null
  /** Message ids: of all prompts so far, and of the running turn's prompts and answers. Other events are from earlier turns. */
  allPrompts: Set<string>
  prompts: Set<string>
  answers: Set<string>
  /** The latest answer, with the API's reason for its end, and the ids of all answers that have a text. */
  end: { answer: string; reason?: string } | null
  answersWithText: Set<string>
  /** Parts of an answer that are being written, by their ids. */
  parts: Map<string, OpenPart>
  /** The running calls, also of subagents, with the ids of their steps. */
  calls: Map<string, string[]>
  /** The running commands, also of subagents. */
  commands: Set<string>
  /** The refused calls, with the reasons. */
  refused: Map<string, EngineError>
}

export const turnContextOf = (session: OpencodeSession, settings: TurnContext['settings']): TurnContext => ({
  session,
  settings,
  signal: session.turn.signal,
})

/** Whether a call or a question belongs to an earlier turn. For those of subagents, that can't be told from their messages. */
export const isFromEarlierTurn = (session: OpencodeSession, sessionID: string, messageID?: string) =>
  session.state === 'idle' || (session.id === sessionID && !!messageID && !session.answers.has(messageID))

export const newSession = (id: string, dir: string, modelo: string): OpencodeSession => ({
  ...blankSession(id, dir, modelo),
  state: 'idle',
  turn: new AbortController(),
  failure: null,
  overflow: null,
  allPrompts: new Set(),
  prompts: new Set(),
  answers: new Set(),
  end: null,
  answersWithText: new Set(),
  parts: new Map(),
  calls: new Map(),
  commands: new Set(),
  refused: new Map(),
})
