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

/** Goes on with the projects as they were left here. Their engine adds what the page missed meanwhile. */
const takeUp = async (sessions: EngineSession[]) => {
  const { codeProjetos: open } = state
  // Of one that can't be read, whoever opens it is told.
  const projects = await Promise.all(sessions.map(({ dir }) => readProject(dir).catch(() => null)))
  for (const [at, { id, turno, always }] of sessions.entries()) {
    const project = projects[at]
    // One that was ended leaves its session behind, and so does one that has begun anew.
    if (project?.sessionId !== id) continue
    open.set(project.pasta, project)
    project.ultimoEvento = Date.now()
    project.sempre = always
    resumeTurn(project, turno)
    tellReady(project)
    void codeReconciliar(project)
  }
}

/** The API that the running engine was started with, as far as the page knows it by now. */
const providerOf = (isLocal: boolean): CodeProvider =>
  (isLocal ? localProvider() : cloudProvider()) ?? { id: '', label: '', models: [] }

/** A page that comes back takes up the projects that its engine has gone on with. */
export const codeRetomar = async (left?: Left) => {
  // A page that came back before it had a network has taken them up already.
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
