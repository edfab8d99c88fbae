import type { EngineError, EngineEvent, OfTurn } from '../../../common/coding'

/** What the engine knows of a session of the outside program. */
export interface OutsideSession {
  id: string
  dir: string
  modelo: string
  turno: number
  /** `sent` until the program takes the prompt up: what it still says before that is of the turn before. */
  state: 'idle' | 'sent' | 'busy'
  /** Why the turn will have failed once it ends. */
  failure: EngineError | null
  /** Why earlier turns failed, by the ids of their questions. */
  failures: Map<string, EngineError>
  /** What the person allowed for as long as the session lives. */
  allowed: Set<string>
  /** Permissions and questions that wait for the person, by their ids. */
  waiting: Map<string, EngineEvent>
  /** All that was ever asked, and those questions and answers that are of the turn which runs: others are told of late. */
  asked: Set<string>
  questions: Set<string>
  answers: Set<string>
  /** Parts of an answer that are being written, by their ids. */
  parts: Map<string, { kind: 'text' | 'reasoning'; messageID: string; text: string }>
  /** Tools that are at work. */
  calls: Set<string>
}

export const newSession = (id: string, dir: string, modelo: string): OutsideSession => ({
  ...{ id, dir, modelo, turno: 0, state: 'idle', failure: null },
  ...{ allowed: new Set(), waiting: new Map(), parts: new Map(), calls: new Set() },
  ...{ asked: new Set(), questions: new Set(), answers: new Set(), failures: new Map() },
})

export const turnOf = ({ id, turno }: OutsideSession): OfTurn => ({ sessionID: id, turno })
