import { redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { askEngine } from './engine'
import { catchUp } from './events'
import { addMissed, stepsOf } from './history'
import { type CodeProjectState, isBusy, waitsForPerson } from './project'
import { checkSession, turnEnded } from './turn'
import { isInSight, tellWaiting } from './waiting'

/** Milliseconds between two looks at the turns that run, and of silence after which the engine is asked about one. */
const PERIOD = 30_000
const CODE_SILENCIO_MAX = 150_000

/**
 * Brings a project in step with its engine, which alone knows whether a turn is over: what it said or asked last may have been
 * missed. Silence ends nothing.
 */
export const codeReconciliar = async (project: CodeProjectState) => {
  const { sessionId: id, turno } = project
  if (!id || project.phase === 'preparing') return
  const messages = await askEngine('GET /api/session/{id}/message', { id }).catch(() => null)
  const steps = await stepsOf(id)
  // The latest word: whatever was told before it has come in by now.
  const session = (await window.velmoraCode!.status()).sessions.find(one => one.id === id)
  // It may have heard of the end meanwhile, and begun another turn or another session.
  if (project.sessionId !== id || project.turno !== turno || project.ended >= turno) return
  if (!session) return checkSession(project)
  catchUp(project, session)
  if (isInSight(project)) tellWaiting(project)
  if (messages) addMissed(project.mensagens, session, messages, steps)
  if (messages && !session.running && session.turno === turno) turnEnded(project, turno)
  else project.ultimoEvento = Date.now()
  redraw()
}

const projects = () => [...state.codeProjetos.values()]

setInterval(() => {
  for (const project of projects()) {
    // An agent that waits for the person has every right to be silent.
    const isSilent = Date.now() - project.ultimoEvento >= CODE_SILENCIO_MAX && !waitsForPerson(project)
    if (isBusy(project) && isSilent) void codeReconciliar(project)
  }
}, PERIOD)

const comeBack = () => {
  if (!document.hidden) for (const project of projects()) if (isBusy(project)) void codeReconciliar(project)
}
addEventListener('focus', comeBack)
document.addEventListener('visibilitychange', comeBack)
