import type { EngineRoutes } from '../../../common/coding'
import { redraw } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { askEngine } from '../engine'
import { toolEnds, turnEnds } from '../moments'
import { activeProject, type CodeProjectState } from '../project'

type Trajectory = EngineRoutes['GET /api/trajectory']['answer']

declare module '../project' {
  interface CodeProjectState {
    /** What our own engine wrote down of the session, as it was last asked; absent until somebody looks. */
    trajetoria?: Trajectory
  }
}

/** What stands there until the engine has answered. */
export const UNKNOWN: Trajectory = { entradas: [], stats: null }

/** Asks the engine for the record of a project's own session, whichever it works on. */
export const askTrajectory = ({ sessionId }: CodeProjectState) =>
  askEngine('GET /api/trajectory', { session: sessionId! })

const hsTrajCarregar = async (project: CodeProjectState) => {
  if (state.codeMotor?.id !== 'harness') return
  const { sessionId } = project
  // What is known already still holds.
  const answer = await askTrajectory(project).catch(() => null)
  if (!answer || project.sessionId !== sessionId) return
  project.trajetoria = answer
  redraw()
}

/** The record as it is known, which the first look asks for. */
export const trajectoryOf = (project: CodeProjectState) => {
  if (!project.trajetoria) {
    project.trajetoria = UNKNOWN
    void hsTrajCarregar(project)
  }
  return project.trajetoria
}

turnEnds.on(hsTrajCarregar)
// Whoever watches the steps sees them come.
toolEnds.on(project => {
  if (state.codeView === 'trajectory' && project === activeProject()) void hsTrajCarregar(project)
})
