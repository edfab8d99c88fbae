import type { EngineError } from '../../../common/coding'
import { delay } from '../../../common/delay'
import { INTERRUPTED } from '../failure'
import { sendEvent } from '../session'
import type { Client } from './client'
import { endTurn } from './events'
import type { OpencodeSession } from './session'

/** Tracks the turns of sessions by the events of opencode, which alone knows when one begins and ends. */
export const newTurns = (sessions: Map<string, OpencodeSession>, client: Client) => {
  const isBusy = async ({ id, dir }: OpencodeSession) =>
    id in (await client.ask<Record<string, unknown>>('GET', '/session/status', dir))

  /** opencode may report an end twice, the second time during the next turn. */
  const endIfOver = async (session: OpencodeSession) => {
    const { turno, state } = session
    if (state !== 'busy' || (await isBusy(session).catch(() => false))) return
    if (session.turno === turno && session.state === 'busy') endTurn(session)
  }

  const running = () => [...sessions.values()].filter(({ state }) => state !== 'idle')

  return {
    /** Handlers for the events about turns, by type. */
    events: {
      'session.status'(session: OpencodeSession, { status }: { status: { type: string; message?: string } }) {
        if (status.type === 'busy') session.state = 'busy'
        if (status.type === 'retry')
          sendEvent(session, 'session.next.retried', { error: { message: status.message ?? '' } })
      },
      'session.idle': endIfOver,
    },
    running,
    /** Ends all turns that are over, but whose end wasn't reported. */
    checkAll() {
      for (const session of running()) {
        session.state = 'busy'
        void endIfOver(session)
      }
    },
    endAll(reason: EngineError) {
      for (const session of running()) {
        session.failure = reason
        endTurn(session)
      }
    },
    async interrupt(session: OpencodeSession, reason: EngineError = INTERRUPTED) {
      const { id, dir, turno } = session
      while (session.state !== 'idle' && session.turno === turno) {
        session.failure = reason
        await client.ask('POST', `/session/${id}/abort`, dir)
        await delay(100)
        // opencode reports no end for a turn that was stopped before it began. The next turn may have been sent meanwhile.
        if (session.state === 'sent' && !(await isBusy(session)) && session.turno === turno) endTurn(session)
      }
    },
  }
}
