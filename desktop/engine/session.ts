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
    {
      event: EngineEvent
      answer: (answer: unknown) => void
      step?: { action: string; pattern: string; isBeyond?: boolean }
    }
  >
  /** What the model is saying: each gives all of its part so far. */
  saying: Set<() => EngineEvent[]>
  /** Hears of everything that happens in it. */
  listen(event: EngineEvent): void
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
  saying: new Set(),
  listen() {},
})

export const messageOf = (type: EngineMessage['type'], text: string): EngineMessage => ({
  type,
  content: [{ type: 'text', text }],
})

/** Passes an event on, and keeps what it adds to the conversation. One that only called a tool has said nothing. */
export const pass = ({ said, listen }: Session, event: EngineEvent) => {
  const { type, data } = event
  if (type === 'session.next.text.ended') said.set(data.assistantMessageID, messageOf('assistant', data.text))
  if (type === 'session.next.tool.called') said.set(data.callID, messageOf('assistant', ''))
  if (type === 'session.idle') {
    const last = [...said.values()].findLast(message => message.type === 'assistant')
    if (last) last.time = { completed: Date.now() }
  }
  listen(event)
}

export const turnOf = ({ id, turno }: Session) => ({ sessionID: id, turno })

/** Tells what happens in a session's latest turn. */
export const tell = <Type extends EngineEvent['type']>(
  session: Session,
  type: Type,
  data: Omit<Extract<EngineEvent, { type: Type }>['data'], keyof OfTurn>,
) => pass(session, { type, data: { ...turnOf(session), ...data } } as unknown as EngineEvent)
