import { newNotice } from '../../../common/notice'
import { projectReturns, sessionStarts, turnEnds } from '../moments'
import type { CodeProjectState } from '../project'

/** Whoever shows something of a project's files reads it again: a turn or a command is over, or something was saved. */
export const filesChange = newNotice<[CodeProjectState]>()

turnEnds.on(filesChange.tell)
projectReturns.on(filesChange.tell)
// Also while the project was put away. The tree begins anew before.
sessionStarts.add({ name: 'files', order: 5, follow: filesChange.tell })
