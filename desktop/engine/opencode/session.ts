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

/** What the engine knows of a session of the outside program. */
export interface OutsideSession extends Session {
  /** `sent` until the program takes the prompt up: what it still says before that is of the turn before. */
  state: 'idle' | 'sent' | 'busy'
  /** Aborted when the latest turn has ended: nobody is asked any more then. */
  turn: AbortController
  /** Why the turn will have failed once it ends. */
  failure: EngineError | null
  /** The same, as long as the program hasn't made room in a conversation that was too long. */
  overflow: EngineError | null
  /** All that was ever asked, and those questions and answers that are of the turn which runs: others are told of late. */
  asked: Set<string>
  questions: Set<string>
  answers: Set<string>
  /** Why the latest of these answers ended, in the API's own word, and in which of them something was said. */
  end: { answer: string; reason?: string } | null
  spoke: Set<string>
  /** Parts of an answer that are being written, by their ids. */
  parts: Map<string, OpenPart>
  /** Calls that are at work, also those of helpers, with the ids that their steps are told by. */
  calls: Map<string, string[]>
  /** Commands that run, also those of helpers. */
  commands: Set<string>
  /** Why some of them may not run. */
  refused: Map<string, EngineError>
}

export const momentOf = (session: OutsideSession, settings: Moment['settings']): Moment => ({
  session,
  settings,
  signal: session.turn.signal,
})

/** Whether a call or a question comes late, from a turn that is over. Nobody knows which messages are a helper's. */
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
