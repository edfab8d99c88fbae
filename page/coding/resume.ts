import type { CodeProvider, EngineSession } from '../../common/coding'
import { redraw } from '../kernel/markup'
import { showScreen } from '../kernel/screen'
import { state } from '../kernel/state'
import { codeReconciliar } from './catch-up'
import { keepLeft, type Left } from './left'
import { cloudProvider, localProvider } from './motor'
import { codeAbrirPasta } from './open'
import { loadChoices } from './picks'
import { readProject } from './record'
import { tellReady } from './session'
import { resumeTurn } from './turn'

/** Opens the stored projects of the running sessions, and catches up with what their agents did meanwhile. */
const takeUp = async (sessions: EngineSession[]) => {
  const { codeProjetos: open } = state
  // If a project can't be read, the person is told when they open it.
  const projects = await Promise.all(sessions.map(({ dir }) => readProject(dir).catch(() => null)))
  for (const [at, { id, turno, always }] of sessions.entries()) {
    const project = projects[at]
    // The engine also lists sessions whose project was closed, or has begun a new one.
    if (project?.sessionId !== id) continue
    open.set(project.pasta, project)
    project.ultimoEvento = Date.now()
    project.sempre = always
    resumeTurn(project, turno)
    tellReady(project)
    void codeReconciliar(project)
  }
}

/** The API of the running engine, as far as the page knows it after a reload. */
const providerOf = (isLocal: boolean): CodeProvider =>
  (isLocal ? localProvider() : cloudProvider()) ?? { id: '', label: '', models: [] }

/** After a reload, takes up the projects whose agents went on, and the screen that was open. */
export const codeRetomar = async (left?: Left) => {
  // This runs once from the device's data, and again when the sign-in is confirmed.
  if (state.codeMotor) return
  const { ativo, local, motor: id, sessions } = await window.velmoraCode!.status()
  const choices = loadChoices()
  if (ativo) {
    state.codeUsandoLocal = local
    state.codeMotor = {
      id,
      get provedor() {
        return providerOf(local)
      },
    }
    await takeUp(sessions)
    void choices.then(() => redraw())
  }
  if (left?.pasta && (left.shown || state.codeProjetos.has(left.pasta))) void codeAbrirPasta(left.pasta)
  if (left?.shown) showScreen('code')
  redraw()
}

addEventListener('pagehide', () => keepLeft({ shown: state.view === 'code', pasta: state.codePasta }))
