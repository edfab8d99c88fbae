import { newNotice } from '../../../common/notice'
import { projectReturns, sessionStarts, turnEnds } from '../moments'
import type { CodeProjectState } from '../project'

/** Whoever shows something of a project's files reads it again: a turn or a command is over, or something was saved. */
export const filesChange = newNotice<[CodeProjectState]>()

turnEnds.on(filesChange.tell)
projectReturns.on(filesChange.tell)
// Also while the project was put away. Its tree begins with the uppermost level again.
sessionStarts.on(project => {
  project.arvoreNos = undefined
  filesChange.tell(project)
})
