import type { CodeProvider, EngineSession } from '../../common/coding'
import { redraw } from '../kernel/markup'
import { showScreen } from '../kernel/screen'
import { state } from '../kernel/state'
import { codeReconciliar } from './catch-up'
import { cloudProvider, localProvider } from './engine-choices'
import { codeAbrirPasta } from './open'
import { loadChoices } from './pickers'
import { type ResumePoint, saveResumePoint } from './resume-point'
import { showReady } from './session'
import { readProject } from './stored-projects'
import { resumeTurn } from './turn'

/** Opens the stored projects of the engine's sessions, and catches up with what their agents did meanwhile. */
const resumeProjects = async (sessions: EngineSession[]) => {
  const { codeProjetos: openProjects } = state
  // If a project can't be read, the person is told when they open it.
  const projects = await Promise.all(sessions.map(({ dir }) => readProject(dir).catch(() => null)))
  for (const [at, { id, turno, always }] of sessions.entries()) {
    const project = projects[at]
    // The engine also lists sessions whose project was closed, or has begun a new one.
    if (project?.sessionId !== id) continue
    openProjects.set(project.pasta, project)
    project.ultimoEvento = Date.now()
    project.sempre = always
    resumeTurn(project, turno)
    showReady(project)
    void codeReconciliar(project)
  }
}

/** The API of the running engine, as far as the page knows it after a reload. */
const providerOf = (isLocal: boolean): CodeProvider =>
  (isLocal ? localProvider() : cloudProvider()) ?? { id: '', label: '', models: [] }

/** After a reload, takes up the projects whose agents went on, and the screen that was open. */
export const codeRetomar = async (resumePoint?: ResumePoint) => {
  // This runs once from the device's data, and again when the sign-in is confirmed.
  if (state.codeMotor) return
  const { ativo, local, localUrl, motor: id, sessions } = await window.velmoraCode!.status()
  const choices = loadChoices()
  if (ativo) {
    state.codeUsandoLocal = local
    state.codeMotor = {
      id,
      localUrl,
      get provedor() {
        return providerOf(local)
      },
    }
    await resumeProjects(sessions)
    void choices.then(() => redraw())
  }
  if (resumePoint?.pasta && (resumePoint.shown || state.codeProjetos.has(resumePoint.pasta)))
    void codeAbrirPasta(resumePoint.pasta)
  if (resumePoint?.shown) showScreen('code')
  redraw()
}

addEventListener('pagehide', () => saveResumePoint({ shown: state.view === 'code', pasta: state.codePasta }))
