import { ENGINE_ENDED } from '../../common/desktop'
import { announce } from '../kernel/announce'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { closeTurn } from './apply-event'
import { askEngine, settingsApplied } from './engine'
import { failureNotice, noticeText } from './error'
import { contextFor } from './knowledge'
import type { CodeMessage, Prompt } from './message'
import { type CodeProjectState, isBusy, returnToPrompt } from './project'
import { turnEnds } from './project-events'
import { steeringPrompt } from './prompt-text'
import { projectName } from './recent-folders'
import { codeRenderStatus, isFolderGoneError, showFailure } from './status'
import { saveProjects } from './stored-projects'

/** The failure that ended the latest turn; null if it went well. */
const failureOf = ({ mensagens }: CodeProjectState) => {
  const last = mensagens.findLast(one => one.tipo !== 'aviso' && !('isAside' in one))
  return last?.tipo === 'erro' ? last : null
}

/** Has screen readers announce how a turn ended. */
const announceEnd = (project: CodeProjectState) => {
  const failure = failureOf(project)
  const end = isStopping(project) ? 'O agente parou em "{projeto}".' : 'O agente terminou em "{projeto}".'
  announce(failure ? noticeText(failure).split('\n')[0] : t(end, { projeto: projectName(project.pasta) }))
}

/** Ends the turn and sends the next prompt of the queue. After a failure, which would probably repeat, the person decides. */
const finish = (project: CodeProjectState) => {
  const continues = isStopping(project) || !failureOf(project)
  announceEnd(project)
  closeTurn(project)
  turnEnds.tell(project)
  if (continues) void sendNext(project)
  redraw()
}

/** Sends the first prompt of the queue if the engine is free. */
export const sendNext = (project: CodeProjectState) => {
  if (isBusy(project) || !project.sessionId) return
  const prompt = project.fila.shift()
  return prompt && startTurn(project, prompt)
}

/** Aborts the knowledge search for a prompt that is being prepared, so that Stop takes effect at once. */
const preparations = new WeakMap<CodeProjectState, AbortController>()

const isStopping = ({ phase }: CodeProjectState) => phase === 'stopping'

/** Removes from the conversation the prompt that the engine has yet to accept, and returns it. */
const withdrawPrompt = ({ mensagens }: CodeProjectState) => {
  const at = mensagens.findLastIndex(one => one.tipo === 'pedido' && one.prompt)
  const [message] = at < 0 ? [] : mensagens.splice(at, 1)
  return message?.tipo === 'pedido' ? message.prompt : undefined
}

/** Puts a prompt that the engine didn't accept back at the front of the queue. */
const requeuePrompt = (project: CodeProjectState) => {
  const prompt = withdrawPrompt(project)
  if (prompt) project.fila.unshift(prompt)
}

/** The text for the agent: what the knowledge base says about the prompt, then the prompt. Resolves when it may be sent. */
const withContext = async (project: CodeProjectState, { shown, sent }: Prompt) => {
  const abort = new AbortController()
  preparations.set(project, abort)
  const [{ nome, context }] = await Promise.all([contextFor(shown, abort.signal), settingsApplied(), saveProjects()])
  if (context) {
    const texto = 'Base "{nome}" consultada — contexto injetado no prompt.'
    project.mensagens.push({ tipo: 'aviso', texto, valores: { nome } })
  }
  return context + sent
}

/** Sends a prompt to the project's session, whether the project is on the screen or not. */
const startTurn = async (project: CodeProjectState, prompt: Prompt) => {
  const id = project.sessionId!
  const now = Date.now()
  const message: CodeMessage = { tipo: 'pedido', texto: prompt.shown, prompt }
  project.mensagens.push(message)
  Object.assign(project, { phase: 'preparing', retentativas: 0, turnoInicio: now, ultimoEvento: now })
  redraw()
  const text = await withContext(project, prompt)
  // The session may have ended meanwhile.
  if (project.sessionId !== id) return
  if (isStopping(project)) {
    returnToPrompt(project, withdrawPrompt(project)?.shown)
    return finish(project)
  }
  try {
    const { turno } = await askEngine('POST /api/session/{id}/prompt', { id }, { prompt: { text } })
    // The project was closed before the engine had the prompt, and nobody would see what the agent does.
    if (project.sessionId !== id) return void askEngine('POST /api/session/{id}/interrupt', { id }, {}).catch(() => {})
    message.prompt = undefined
    project.turno = turno
    project.ultimoEvento = Date.now()
    // Stop was pressed before there was a turn to interrupt.
    if (isStopping(project)) void interrupt(project)
    else project.phase = 'running'
    // A short turn may end before the response to its prompt arrives.
    if (project.ended >= turno) finish(project)
  } catch (error) {
    if (project.sessionId !== id) return
    if (isFolderGoneError(error as Error)) {
      dropSession(project)
      return showFailure(error as Error, project)
    }
    project.mensagens.push(failureNotice(error as Error))
    announceEnd(project)
    requeuePrompt(project)
    // The queue stays: the engine would refuse the next prompt too.
    project.phase = 'idle'
    void checkSession(project)
  }
  redraw()
}

/** Takes the engine's report that a turn has ended. The same end may be reported twice, or late. */
export const handleTurnEnd = (project: CodeProjectState, turno: number) => {
  if (turno <= project.ended) return
  project.ended = turno
  if ((project.phase === 'running' || isStopping(project)) && turno >= project.turno) finish(project)
}

const interrupt = (project: CodeProjectState) =>
  askEngine('POST /api/session/{id}/interrupt', { id: project.sessionId! }, {}).catch(() => checkSession(project))

/** Stops the agent. The next prompt has to wait until the engine reports the end of the turn. */
export const stopTurn = (project: CodeProjectState) => {
  if (project.phase !== 'running' && project.phase !== 'preparing') return
  const isRunning = project.phase === 'running'
  project.phase = 'stopping'
  if (isRunning) void interrupt(project)
  else preparations.get(project)?.abort()
  redraw()
}

/** Queues a prompt, which is sent once the agent is done with those before it. */
export const queuePrompt = (project: CodeProjectState, text: string) => {
  project.fila.push({ shown: text, sent: text })
  void saveProjects()
  redraw()
  return sendNext(project)
}

/** Continues a project after a reload. `turno` is the number of the latest turn in the engine. */
export const resumeTurn = (project: CodeProjectState, turno: number) => {
  const prompt = withdrawPrompt(project)
  // The page closed while `prompt` was being sent: the engine may have accepted it all the same.
  const isAccepted = turno > project.turno
  if (prompt && isAccepted) project.mensagens.push({ tipo: 'pedido', texto: prompt.shown })
  project.turno = turno
  project.phase = turno > project.ended ? 'running' : 'idle'
  if (prompt && !isAccepted) void startTurn(project, prompt)
}

/** Interrupts the agent. A `text` is sent next, before the queue; if it is `weighed`, the agent is asked to consider it first. */
export const steer = (project: CodeProjectState, text: string, weighed: boolean) => {
  const { fila } = project
  const prompt = weighed ? steeringPrompt(text) : { shown: text, sent: text }
  // Behind earlier interruptions that are still waiting.
  if (text) fila.splice(fila.findLastIndex(({ steers }) => steers) + 1, 0, { ...prompt, steers: true })
  if (!isBusy(project)) return sendNext(project)
  stopTurn(project)
}

/**
 * Handles the loss of a project's session. The conversation and the queue stay. A turn that was running gets an error, since half
 * an answer looks like a whole one.
 */
export const dropSession = (project: CodeProjectState) => {
  if (project.turno > project.ended && !isStopping(project)) {
    project.mensagens.push(failureNotice({ message: ENGINE_ENDED }))
  }
  Object.assign(project, { sessionId: null, sempre: [], ended: project.turno })
  requeuePrompt(project)
  closeTurn(project)
}

/** Asks the engine whether the turn still runs. The report of its end may have been lost, and a lost session sends none. */
export const checkSession = async (project: CodeProjectState) => {
  const { sessionId } = project
  const { sessions } = await window.velmoraCode!.status()
  if (project.sessionId !== sessionId) return
  const session = sessions.find(({ id }) => id === sessionId)
  if (session) return session.running ? undefined : handleTurnEnd(project, session.turno)
  dropSession(project)
  codeRenderStatus('Sessão não encontrada.', 'erro', project)
}
