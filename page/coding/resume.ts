import type { CodeProvider, EngineSession } from '../../common/coding'
import { redraw } from '../kernel/markup'
import { showScreen } from '../kernel/screen'
import { state } from '../kernel/state'
import { loadChoices } from './choices'
import { askEngine } from './engine'
import { catchUp } from './events'
import { historyOf, stepsOf } from './history'
import { keepLeft, type Left } from './left'
import { isOpen } from './message'
import { projectReturns } from './moments'
import { cloudProvider, localProvider } from './motor'
import { type CodeProjectState, newProject } from './project'
import { tellReady } from './session'
import { next } from './turn'

const leave = () => {
  const typed = [...state.codeProjetos].map(([pasta, { texto, fila }]) => [pasta, { texto, fila }])
  keepLeft({ shown: state.view === 'code', pasta: state.codePasta, typed: Object.fromEntries(typed) })
}

/** Puts in front what was said before the page came back. Whatever grows since then stands behind it. */
const recall = async (project: CodeProjectState) => {
  const { sessionId: id, pasta } = project
  const [messages, steps] = await Promise.all([
    askEngine('GET /api/session/{id}/message', { id: id! }).catch(() => []),
    stepsOf(id!),
  ])
  const since = project.mensagens.filter(
    one => isOpen(one) || ('isStreaming' in one && one.isStreaming) || ('estado' in one && one.estado === 'rodando'),
  )
  project.mensagens = [...historyOf(messages, steps, pasta), ...since]
  const began = steps.findLast(({ tipo }) => tipo === 'input')
  if (began?.tipo === 'input') project.turnoInicio = began.ts
  redraw()
}

const takeUp = (session: EngineSession, left: Left | null) => {
  const { id, dir, modelo, running, turno } = session
  const now = Date.now()
  const project = Object.assign(newProject(dir), left?.typed[dir], {
    sessionId: id,
    modeloId: modelo,
    phase: running ? 'running' : 'idle',
    turno,
    ended: running ? turno - 1 : turno,
    turnoInicio: now,
    ultimoEvento: now,
  } satisfies Partial<CodeProjectState>)
  state.codeProjetos.set(dir, project)
  catchUp(project, session)
  void recall(project).then(() => next(project))
}

/** The API that the running engine was started with, as far as the page knows it by now. */
const providerOf = (isLocal: boolean): CodeProvider =>
  (isLocal ? localProvider() : cloudProvider()) ?? { id: '', label: '', models: [] }

/** A page that comes back takes up the projects that its engine has gone on with. */
export const codeRetomar = async (left: Left | null) => {
  const { ativo, local, motor: id, sessions } = await window.velmoraCode!.status()
  // A page that came back before it had a network has taken them up already.
  if (ativo && !state.codeMotor) {
    const motor = {
      id,
      get provedor() {
        return providerOf(local)
      },
    }
    state.codeUsandoLocal = local
    state.codeMotor = motor
    // A project that was ended leaves its session behind, and of a folder's sessions only the latest is still in use.
    const open = sessions.filter(({ dir }) => !left || dir in left.typed)
    for (const session of new Map(open.map(one => [one.dir, one])).values()) takeUp(session, left)
    // The network may take its time to say which models there are.
    void loadChoices().then(() => {
      if (state.codeMotor !== motor || !motor.provedor.id) return
      for (const project of state.codeProjetos.values()) if (!project.status.text()) tellReady(project)
    })
  } else if (!ativo) void loadChoices()
  const last = left && state.codeProjetos.get(left.pasta)
  if (last) {
    state.codePasta = last.pasta
    for (const { follow } of projectReturns.rows) void follow(last)
  }
  if (left?.shown) showScreen('code')
  redraw()
}

addEventListener('pagehide', leave)
