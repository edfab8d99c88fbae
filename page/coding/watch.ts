import type { EngineMessage } from '../../common/coding'
import { redraw } from '../kernel/markup'
import { state } from '../kernel/state'
import { askEngine } from './engine'
import { type CodeProjectState, isBusy, waitsForPerson } from './project'
import { checkSession, turnEnded } from './turn'

/** Milliseconds between two looks at the turns that run, and of silence after which the engine is asked about one. */
const PERIOD = 30_000
const CODE_SILENCIO_MAX = 150_000

const textOf = ({ content }: EngineMessage) =>
  content
    .map(({ text }) => text)
    .join('')
    .trim()

/**
 * Brings a project in step with its engine, which alone knows whether a turn is over: what it said last may have been missed.
 * Silence ends nothing.
 */
export const codeReconciliar = async (project: CodeProjectState) => {
  const { sessionId: id, turno } = project
  if (!id || project.phase === 'preparing') return
  const messages = await askEngine('GET /api/session/{id}/message', { id }).catch(() => null)
  if (!messages) return checkSession(project)
  // Another turn may have begun, or another session.
  if (project.sessionId !== id || project.turno !== turno) return
  const last = messages.findLast(({ type }) => type === 'assistant')
  const end = last?.time?.completed
  if (!last || !end || end < project.turnoInicio) {
    if (isBusy(project)) project.ultimoEvento = Date.now()
    return
  }
  const content = textOf(last)
  const turn = project.mensagens.slice(project.mensagens.findLastIndex(({ tipo }) => tipo === 'pedido'))
  const said = turn.findLast(one => one.tipo === 'fala')
  // What came of it goes on; otherwise none of it has.
  if (said?.tipo === 'fala' && content.startsWith(said.content.trim())) Object.assign(said, { content })
  else if (content) project.mensagens.push({ tipo: 'fala', textID: `reconc-${end}`, content, isStreaming: false })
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
