import type { EngineEvent } from '../../common/coding'
import { newEvent } from '../../common/event'
import type { ToolLine } from './message'
import type { CodeProjectState } from './project'

/** The engine has created a new session for a project, whose `sessionId` is set right after this event. */
export const sessionStarts = newEvent<[CodeProjectState]>()

/** A project is opened again without getting a new session, also after a reload. Its files may have changed. */
export const projectReopens = newEvent<[CodeProjectState]>()

/**
 * A turn has ended, and the engine is free for the next one. The project's files may have changed. A turn that ends because its
 * session is lost has no such event.
 */
export const turnEnds = newEvent<[CodeProjectState]>()

/** A tool has done its work, though a command that it ran may have failed. The line of the call says so already. */
export const toolSucceeds = newEvent<[CodeProjectState, ToolLine]>()

/** The person has closed a project. Whatever runs for it has to stop. */
export const projectCloses = newEvent<[CodeProjectState]>()

/** An engine event has been applied to its project. */
export const engineEvents = newEvent<[CodeProjectState, EngineEvent]>()

/**
 * A project's files may have changed, so everything that shows them has to read them again. With `keepsPreviews`, a web page is
 * only loaded again if its own file has changed: the window also gets the focus when the person leaves the page's frame.
 */
export const filesChange = newEvent<[project: CodeProjectState, keepsPreviews?: boolean]>()

turnEnds.on(filesChange.tell)
projectReopens.on(filesChange.tell)
// The files may have changed while the project was closed.
sessionStarts.on(filesChange.tell)
