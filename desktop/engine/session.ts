import type { EngineEvent, EngineMessage, Kept, OfTurn } from '../../common/coding'

/** One conversation with an agent, in one project's folder: as much of it as both engines have. */
export interface Session {
  id: string
  dir: string
  modelo: string
  turno: number
  /** What the person and the agent said to each other, by the ids of its parts. */
  said: Map<string, EngineMessage>
  /** What the person allowed for as long as the session lives, by the patterns of the steps: in their words. */
  allowed: Map<string, Kept>
  /** Temporary places that its commands have made. */
  own: Set<string>
  /** Permissions and questions that wait for the person, by their ids; a permission with its step. */
  waiting: Map<
    string,
    { event: EngineEvent; answer: (answer: unknown) => void; step?: { pattern: string; isBeyond?: boolean } }
  >
}

export const blankSession = (id: string, dir: string, modelo: string): Session => ({
  id,
  dir,
  modelo,
  turno: 0,
  said: new Map(),
  allowed: new Map(),
  own: new Set(),
  waiting: new Map(),
})

export const messageOf = (type: EngineMessage['type'], text: string): EngineMessage => ({
  type,
  content: [{ type: 'text', text }],
})

/** Keeps what an event adds to the conversation. One that only called a tool has said nothing. */
export const hear = ({ said }: Session, { type, data }: EngineEvent) => {
  if (type === 'session.next.text.ended') said.set(data.assistantMessageID, messageOf('assistant', data.text))
  if (type === 'session.next.tool.called') said.set(data.callID, messageOf('assistant', ''))
  if (type !== 'session.idle') return
  const last = [...said.values()].findLast(message => message.type === 'assistant')
  if (last) last.time = { completed: Date.now() }
}

export const turnOf = ({ id, turno }: Session): OfTurn => ({ sessionID: id, turno })
