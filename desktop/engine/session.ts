import type { AlwaysPermission, EngineEvent, EngineMessage, TurnRef } from '../../common/coding'

/** A conversation with an agent in a project's folder. These are the fields that both engines need. */
export interface Session {
  id: string
  dir: string
  modelo: string
  turno: number
  /** The prompts by the numbers of their turns, and the texts and calls of the agent by their ids. */
  messages: Map<string, EngineMessage>
  /** What the person has answered with "always", in words for people, by the patterns of the steps. */
  allowed: Map<string, AlwaysPermission>
  /** The temporary files that the agent's commands have created. */
  temporaryFiles: Set<string>
  /** Open permission requests and questions, by their ids. Only a permission has a `step`. */
  openQuestions: Map<
    string,
    {
      event: EngineEvent
      answer: (answer: unknown) => void
      step?: { action: string; pattern: string; asksAnyway?: boolean }
    }
  >
  /** The parts of the answer that the model is writing. Each function returns all of its part so far. */
  openParts: Set<() => EngineEvent[]>
  /** Called with every event of the session. */
  onEvent(event: EngineEvent): void
}

export const blankSession = (id: string, dir: string, modelo: string): Session => ({
  id,
  dir,
  modelo,
  turno: 0,
  messages: new Map(),
  allowed: new Map(),
  temporaryFiles: new Set(),
  openQuestions: new Map(),
  openParts: new Set(),
  onEvent() {},
})

export const messageOf = (type: EngineMessage['type'], text: string): EngineMessage => ({
  type,
  content: [{ type: 'text', text }],
})

/** Passes an event on, and updates `messages` with it. A call of a tool counts as an empty message. */
export const forwardEvent = ({ messages, onEvent }: Session, event: EngineEvent) => {
  const { type, data } = event
  if (type === 'session.next.text.ended') messages.set(data.assistantMessageID, messageOf('assistant', data.text))
  if (type === 'session.next.tool.called') messages.set(data.callID, messageOf('assistant', ''))
  if (type === 'session.idle') {
    const last = [...messages.values()].findLast(message => message.type === 'assistant')
    if (last) last.time = { completed: Date.now() }
  }
  onEvent(event)
}

export const turnOf = ({ id, turno }: Session) => ({ sessionID: id, turno })

/** Sends an event of the session's latest turn. */
export const sendEvent = <Type extends EngineEvent['type']>(
  session: Session,
  type: Type,
  data: Omit<Extract<EngineEvent, { type: Type }>['data'], keyof TurnRef>,
) => forwardEvent(session, { type, data: { ...turnOf(session), ...data } } as unknown as EngineEvent)
