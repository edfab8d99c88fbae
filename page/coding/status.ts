import { type EngineError, NO_FOLDER } from '../../common/coding'
import { announce } from '../kernel/announce'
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

/** Says why a project has no session. */
export const tellWhyNot = (project: CodeProjectState, error: EngineError) => {
  codeRenderStatus(() => saidBy(error), 'erro', project)
  project.status.isGone = isWithoutFolder(error)
}

export const statusOf = (project?: CodeProjectState) => project?.status ?? own.codeStatus
