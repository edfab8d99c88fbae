import type { EngineRoutes } from '../../../common/coding'
import { redraw } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { askEngine } from '../engine'
import { activeProject, type CodeProjectState } from '../project'
import { toolSucceeds, turnEnds } from '../project-events'

type Trajectory = EngineRoutes['GET /api/trajectory']['answer']

declare module '../project' {
  interface CodeProjectState {
    /** Our own engine's record of the session, as it was last fetched; absent until it is first shown. */
    trajetoria?: Trajectory
  }
}

/** The record until the engine has answered. */
export const NO_TRAJECTORY: Trajectory = { entradas: [], stats: null }

/** Fetches the record of a project's session. */
export const askTrajectory = ({ sessionId }: CodeProjectState) =>
  askEngine('GET /api/trajectory', { session: sessionId! })

const hsTrajCarregar = async (project: CodeProjectState) => {
  if (state.codeMotor?.id !== 'harness') return
  const { sessionId } = project
  // If this fails, the earlier record stays.
  const answer = await askTrajectory(project).catch(() => null)
  if (!answer || project.sessionId !== sessionId) return
  project.trajetoria = answer
  redraw()
}

/** The record as it was last fetched. The first call fetches it. */
export const trajectoryOf = (project: CodeProjectState) => {
  if (!project.trajetoria) {
    project.trajetoria = NO_TRAJECTORY
    void hsTrajCarregar(project)
  }
  return project.trajetoria
}

turnEnds.on(hsTrajCarregar)
// While the steps are on the screen, new ones appear at once.
toolSucceeds.on(project => {
  if (state.codeView === 'trajectory' && project === activeProject()) void hsTrajCarregar(project)
})
