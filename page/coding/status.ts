import { type EngineError, NO_FOLDER, type Words } from '../../common/coding'
import { announce } from '../kernel/announce'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { ownState, state } from '../kernel/state'
import { saidBy } from './engine'
import { activeProject, type CodeProjectState, type CodeStatus } from './project'

/** The status line while no project is selected. */
const own = ownState('codeStatus', () => ({ now: { text: () => '' } as CodeStatus }))

/** Sets the status line of a project, by default the one on the screen. */
export const showStatus = (status: CodeStatus, project = activeProject()) => {
  if (project) project.status = status
  else own.now = status
  if (state.view === 'code' && project === activeProject()) announce(status.text())
  redraw()
}

export const codeRenderStatus = (
  text: string,
  tone?: CodeStatus['tone'],
  project?: CodeProjectState,
  values?: Words['values'],
) => showStatus({ text: () => t(text, values), tone }, project)

export const isWithoutFolder = ({ words }: EngineError) => words?.text === NO_FOLDER

/** Shows an error on the status line. `what` is put before it. */
export const tellFailure = (error: EngineError, project?: CodeProjectState, what = '') =>
  showStatus({ text: () => t(what) + saidBy(error), tone: 'erro', isGone: isWithoutFolder(error) }, project)

/** Runs `work`, then shows `said` on the status line, or the error. */
export const tellOutcome = async (work: () => unknown, said: string, values?: Words['values']) => {
  try {
    await work()
    codeRenderStatus(said, 'ok', undefined, values)
  } catch (error) {
    tellFailure(error as Error)
  }
}

export const statusOf = (project?: CodeProjectState) => project?.status ?? own.now
