import type { EngineError } from '../../../common/coding'
import { pause } from '../../../common/pause'
import { INTERRUPTED } from '../failure'
import { tell } from '../session'
import { endTurn } from './events'
import type { Client } from './server'
import type { OutsideSession } from './session'

/** Keeps the turns of sessions in step with the program, which alone knows when one has begun and is over. */
export const newTurns = (sessions: Map<string, OutsideSession>, client: Client) => {
  const isBusy = async ({ id, dir }: OutsideSession) =>
    id in (await client.ask<Record<string, unknown>>('GET', '/session/status', dir))

  /** An end can be told twice, the second time when the next turn has begun. */
  const endIfOver = async (session: OutsideSession) => {
    const { turno, state } = session
    if (state !== 'busy' || (await isBusy(session).catch(() => false))) return
    if (session.turno === turno && session.state === 'busy') endTurn(session)
  }

  const running = () => [...sessions.values()].filter(({ state }) => state !== 'idle')

  return {
    /** What the program says of a turn, by the kinds of its events. */
    events: {
      'session.status'(session: OutsideSession, { status }: { status: { type: string; message?: string } }) {
        if (status.type === 'busy') session.state = 'busy'
        if (status.type === 'retry') tell(session, 'session.next.retried', { error: { message: status.message ?? '' } })
      },
      'session.idle': endIfOver,
    },
    running,
    /** Ends those whose end nobody told. */
    checkAll() {
      for (const session of running()) {
        session.state = 'busy'
        void endIfOver(session)
      }
    },
    endAll(why: EngineError) {
      for (const session of running()) {
        session.failure = why
        endTurn(session)
      }
    },
    async interrupt(session: OutsideSession, why: EngineError = INTERRUPTED) {
      const { id, dir, turno } = session
      while (session.state !== 'idle' && session.turno === turno) {
        session.failure = why
        await client.ask('POST', `/session/${id}/abort`, dir)
        await pause(100)
        // It may have been stopped before it had begun. Otherwise the next one may have been sent by now.
        if (session.state === 'sent' && !(await isBusy(session)) && session.turno === turno) endTurn(session)
      }
    },
  }
}
