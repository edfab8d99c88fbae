import type { EngineError } from '../../../common/coding'
import type { newWords } from '../../../common/thoughts'
import type { Moment } from '../asking'
import { blankSession, type Session } from '../session'
import type { Speech } from '../speech'

/** A part of an answer that is being written. */
export interface OpenPart {
  kind: 'text' | 'reasoning'
  messageID: string
  words: ReturnType<typeof newWords>
  speech: Speech
}

/** What the engine knows of a session in opencode. */
export interface OutsideSession extends Session {
  /** `sent` until opencode begins with the prompt. Events before that belong to the previous turn. */
  state: 'idle' | 'sent' | 'busy'
  /** Aborted when the latest turn ends, which withdraws its questions to the person. */
  turn: AbortController
  /** The error with which the running turn will end. */
  failure: EngineError | null
  /** The error of a conversation that is too long, until opencode has shortened it. */
  overflow: EngineError | null
  /** Message ids: of all prompts so far, and of the prompts and answers in the running turn. Events of others come late. */
  asked: Set<string>
  questions: Set<string>
  answers: Set<string>
  /** The latest answer, with the API's reason for its end, and the ids of all answers that have a text. */
  end: { answer: string; reason?: string } | null
  spoke: Set<string>
  /** Parts of an answer that are being written, by their ids. */
  parts: Map<string, OpenPart>
  /** The running calls, also of subagents, with the ids of their steps. */
  calls: Map<string, string[]>
  /** The running commands, also of subagents. */
  commands: Set<string>
  /** The refused calls, with the reasons. */
  refused: Map<string, EngineError>
}

export const momentOf = (session: OutsideSession, settings: Moment['settings']): Moment => ({
  session,
  settings,
  signal: session.turn.signal,
})

/** Whether a call or a question belongs to an earlier turn. For those of subagents, that can't be told from their messages. */
export const isPast = (session: OutsideSession, sessionID: string, messageID?: string) =>
  session.state === 'idle' || (session.id === sessionID && !!messageID && !session.answers.has(messageID))

export const newSession = (id: string, dir: string, modelo: string): OutsideSession => ({
  ...blankSession(id, dir, modelo),
  state: 'idle',
  turn: new AbortController(),
  failure: null,
  overflow: null,
  asked: new Set(),
  questions: new Set(),
  answers: new Set(),
  end: null,
  spoke: new Set(),
  parts: new Map(),
  calls: new Map(),
  commands: new Set(),
  refused: new Map(),
})
