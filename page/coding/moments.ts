import type { EngineEvent } from '../../common/coding'
import { newNotice } from '../../common/notice'
import type { ToolLine } from './message'
import type { CodeProjectState } from './project'

/** A project has a new session. */
export const sessionStarts = newNotice<[CodeProjectState]>()

/** A project with a session comes into view again, also after a reload. Its files may have changed. */
export const projectReturns = newNotice<[CodeProjectState]>()

/** The engine is free again, whatever became of the turn: the files may have changed. */
export const turnEnds = newNotice<[CodeProjectState]>()

/** A tool has succeeded. */
export const toolEnds = newNotice<[CodeProjectState, ToolLine]>()

/** The person ended a project. What runs for it ends here. */
export const projectEnds = newNotice<[CodeProjectState]>()

/** The engine said something of a project, which has it by now. */
export const engineSays = newNotice<[CodeProjectState, EngineEvent]>()

/** Whoever shows something of a project's files reads it again: a turn or a command is over, or something was saved. */
export const filesChange = newNotice<[CodeProjectState]>()

turnEnds.on(filesChange.tell)
projectReturns.on(filesChange.tell)
// Also while the project was put away.
sessionStarts.on(filesChange.tell)
