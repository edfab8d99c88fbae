import { redraw } from '../kernel/markup'
import { askEngine } from './engine'
import { codeErroLegivel } from './error'
import { closeTurn } from './events'
import { contextFor } from './knowledge'
import { turnEnds } from './moments'
import { type CodeProjectState, isBusy, type Prompt } from './project'

const finish = (project: CodeProjectState) => {
  project.phase = 'idle'
  closeTurn(project)
  for (const { follow } of turnEnds.rows) void follow(project)
  next(project)
  redraw()
}

/** What waits goes out once the engine is free: first what interrupted it, then the oldest text of the queue. */
const next = (project: CodeProjectState) => {
  const { steer, fila, mensagens } = project
  if (isBusy(project) || !project.sessionId) return
  if (steer) {
    project.steer = null
    void startTurn(project, steer)
    return
  }
  const text = fila.shift()
  if (text === undefined) return
  const place = mensagens.findIndex(message => message.tipo === 'fila' && message.texto === text)
  if (place >= 0) mensagens.splice(place, 1)
  void startTurn(project, { shown: text, sent: text })
}

/** Begins a turn of the project's own session, whatever the person looks at meanwhile. */
const startTurn = async (project: CodeProjectState, { shown, sent }: Prompt) => {
  const id = project.sessionId!
  const now = Date.now()
  project.mensagens.push({ tipo: 'pedido', texto: shown })
  Object.assign(project, { phase: 'preparing', retentativas: 0, turnoInicio: now, ultimoEvento: now })
  redraw()
  const context = await contextFor(shown)
  // Its session may have ended meanwhile.
  if (project.sessionId !== id) return
  if ((project.phase as string) === 'stopping') return finish(project)
  try {
    const { turno } = await askEngine('POST /api/session/{id}/prompt', { id }, { prompt: { text: context + sent } })
    if (project.sessionId !== id) return
    project.turno = turno
    project.ultimoEvento = Date.now()
    // Stopped while the engine was taking it: it is told again, now that there is something to stop.
    if ((project.phase as string) === 'stopping') void interrupt(project)
    else project.phase = 'running'
    // A short turn may be over before the answer is here.
    if (project.ended >= turno) finish(project)
  } catch (error) {
    if (project.sessionId !== id) return
    project.mensagens.push({ tipo: 'erro', texto: codeErroLegivel((error as Error).message) })
    // What waits stays where it is: the engine takes nothing now.
    project.phase = 'idle'
  }
  redraw()
}

/** The engine says that a turn is over. It may say so for one that this page knows nothing of any more. */
export const turnEnded = (project: CodeProjectState, turno: number) => {
  if (turno <= project.ended) return
  project.ended = turno
  if ((project.phase === 'running' || project.phase === 'stopping') && turno >= project.turno) finish(project)
}

const interrupt = ({ sessionId }: CodeProjectState) =>
  // It may have ended by itself.
  askEngine('POST /api/session/{id}/interrupt', { id: sessionId! }, {}).catch(() => {})

/** Stops the agent. The prompt is free again once the engine is. */
export const stopTurn = (project: CodeProjectState) => {
  if (project.phase !== 'running' && project.phase !== 'preparing') return
  const began = project.phase === 'running'
  project.phase = 'stopping'
  if (began) void interrupt(project)
  redraw()
}

/** Sends a text, or keeps it until the turn that runs has ended. */
export const sendCode = (project: CodeProjectState, text: string) => {
  if (!isBusy(project)) return startTurn(project, { shown: text, sent: text })
  project.fila.push(text)
  project.mensagens.push({ tipo: 'fila', texto: text })
  redraw()
}

/** Interrupts the agent; with a prompt, that one comes next, before the queue. */
export const steerWith = (project: CodeProjectState, prompt: Prompt | null) => {
  if (!isBusy(project)) return prompt ? startTurn(project, prompt) : next(project)
  // What interrupted a moment ago isn't lost to what interrupts now.
  if (project.steer && prompt) {
    prompt = { shown: `${project.steer.shown}\n\n${prompt.shown}`, sent: `${project.steer.sent}\n\n${prompt.sent}` }
  }
  project.steer = prompt ?? project.steer
  stopTurn(project)
}
