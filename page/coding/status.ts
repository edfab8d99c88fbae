import { type EngineError, FOLDER_GONE, type TranslatableText } from '../../common/coding'
import { announce } from '../kernel/announce'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { ownState, state } from '../kernel/state'
import { errorText } from './engine'
import { activeProject, type CodeProjectState, type CodeStatus } from './project'

/** The status line while no project is selected. */
const moduleState = ownState('codeStatus', () => ({ now: { text: () => '' } as CodeStatus }))

/** Sets the status line of a project, by default the one on the screen. */
export const showStatus = (status: CodeStatus, project = activeProject()) => {
  if (project) project.status = status
  else moduleState.now = status
  if (state.view === 'code' && project === activeProject()) announce(status.text())
  redraw()
}

export const codeRenderStatus = (
  text: string,
  tone?: CodeStatus['tone'],
  project?: CodeProjectState,
  values?: TranslatableText['values'],
) => showStatus({ text: () => t(text, values), tone }, project)

export const isFolderGoneError = ({ words }: EngineError) => words?.text === FOLDER_GONE

/** Shows an error on the status line. `intro` is put before it. */
export const showFailure = (error: EngineError, project?: CodeProjectState, intro = '') =>
  showStatus({ text: () => t(intro) + errorText(error), tone: 'erro', isFolderGone: isFolderGoneError(error) }, project)

/** Runs `work`, then shows `text` on the status line, or the error. */
export const runAndReport = async (work: () => unknown, text: string, values?: TranslatableText['values']) => {
  try {
    await work()
    codeRenderStatus(text, 'ok', undefined, values)
  } catch (error) {
    showFailure(error as Error)
  }
}

export const statusOf = (project?: CodeProjectState) => project?.status ?? moduleState.now
