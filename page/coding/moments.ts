import type { EngineEvent } from '../../common/coding'
import { newNotice } from '../../common/notice'
import type { ToolLine } from './message'
import type { CodeProjectState } from './project'

/** A project has a new session. */
export const sessionStarts = newNotice<[CodeProjectState]>()

/** A project is opened again without getting a new session, also after a reload. Its files may have changed. */
export const projectReturns = newNotice<[CodeProjectState]>()

/** A turn has ended, in whatever way. The project's files may have changed. */
export const turnEnds = newNotice<[CodeProjectState]>()

/** A tool has succeeded. */
export const toolEnds = newNotice<[CodeProjectState, ToolLine]>()

/** The person has closed a project. Whatever runs for it has to stop. */
export const projectEnds = newNotice<[CodeProjectState]>()

/** An engine event has been applied to its project. */
export const engineSays = newNotice<[CodeProjectState, EngineEvent]>()

/** A project's files may have changed, so everything that shows them has to read them again. */
export const filesChange = newNotice<[CodeProjectState]>()

turnEnds.on(filesChange.tell)
projectReturns.on(filesChange.tell)
// The files may have changed while the project was closed.
sessionStarts.on(filesChange.tell)
