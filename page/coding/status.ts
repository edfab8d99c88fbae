import { type EngineError, NO_FOLDER } from '../../common/coding'
import { announce } from '../kernel/announce'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { accountState, state } from '../kernel/state'
import { saidBy } from './engine'
import { activeProject, type CodeProjectState, type CodeStatus } from './project'

/** What stands on the status line while no project shows. */
const own = accountState(() => ({ codeStatus: { text: () => '' } as CodeStatus }))

/** Says something on the line of a project, which may be in the background. The one that shows, if none is named. */
export const codeRenderStatus = (text: CodeStatus['text'], tone?: CodeStatus['tone'], project = activeProject()) => {
  if (project) project.status = { text, tone }
  else own.codeStatus = { text, tone }
  if (state.view === 'code' && project === activeProject()) announce(text())
  redraw()
}

export const isWithoutFolder = ({ words }: EngineError) => words?.text === NO_FOLDER

/** Says why something failed, behind what that was. */
export const tellFailure = (error: EngineError, project = activeProject(), what = '') => {
  codeRenderStatus(() => t(what) + saidBy(error), 'erro', project)
  if (project) project.status.isGone = isWithoutFolder(error)
}

/** Does something, and says that it is done, or why it can't be. */
export const tellOutcome = async (work: () => unknown, said: () => string) => {
  try {
    await work()
    codeRenderStatus(said, 'ok')
  } catch (error) {
    tellFailure(error as Error)
  }
}

export const statusOf = (project?: CodeProjectState) => project?.status ?? own.codeStatus
