import type { EngineMessage, TrajectoryEntry } from '../../common/coding'
import { redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { askEngine } from './engine'
import { saidIn, trouble } from './error'
import { catchUp } from './events'
import { historyOf, stepsOf, textOf } from './history'
import type { CodeMessage } from './message'
import { type CodeProjectState, isBusy, waitsForPerson } from './project'
import { checkSession, turnEnded } from './turn'

/** Milliseconds between two looks at the turns that run, and of silence after which the engine is asked about one. */
const PERIOD = 30_000
const CODE_SILENCIO_MAX = 150_000

/** Where the latest turn begins. */
const beginOf = (messages: CodeMessage[]) => messages.findLastIndex(({ tipo }) => tipo === 'pedido')

/** Adds what the page missed of its last turn, which is over. Its steps tell all of it, as after a reload. */
const complete = (project: CodeProjectState, messages: EngineMessage[], steps: TrajectoryEntry[]) => {
  const { mensagens, sessionId, turno, pasta } = project
  const began = beginOf(mensagens)
  if (steps.length) {
    const all = historyOf(messages, steps, pasta)
    project.mensagens = [...mensagens.slice(0, began + 1), ...all.slice(beginOf(all) + 1)]
    return
  }
  const turn = mensagens.slice(began)
  const answers = messages.slice(messages.findLastIndex(({ type }) => type === 'user') + 1)
  const content = answers.map(textOf).at(-1)?.trim()
  const said = turn.findLast(one => one.tipo === 'fala')
  // What came of it goes on; otherwise none of it has.
  if (said?.tipo === 'fala' && content?.startsWith(said.content.trim())) Object.assign(said, { content })
  else if (content) {
    mensagens.push({ tipo: 'fala', textID: `reconc:${sessionId}:${turno}`, content, isStreaming: false })
  }
  const { error } = messages.at(-1) ?? {}
  const why = error && trouble(error)
  if (why && !turn.some(one => one.tipo === 'erro' && saidIn(one) === saidIn(why))) mensagens.push(why)
}

/**
 * Brings a project in step with its engine, which alone knows whether a turn is over: what it said or asked last may have been
 * missed. Silence ends nothing.
 */
export const codeReconciliar = async (project: CodeProjectState) => {
  const { sessionId: id, turno } = project
  if (!id || project.phase === 'preparing') return
  const session = (await window.velmoraCode!.status()).sessions.find(one => one.id === id)
  if (!session) return checkSession(project)
  const isOver = !session.running && session.turno === turno
  const messages = isOver && (await askEngine('GET /api/session/{id}/message', { id }).catch(() => null))
  const steps = messages ? await stepsOf(id) : []
  // It may have heard of the end meanwhile, and begun another turn or another session.
  if (project.sessionId !== id || project.turno !== turno || project.ended >= turno) return
  if (!messages) {
    catchUp(project, session)
    project.ultimoEvento = Date.now()
    return redraw()
  }
  complete(project, messages, steps)
  turnEnded(project, turno)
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
