import type { EngineEvent } from '../../common/coding'
import { newTable, type Row, type Table } from '../kernel/table'
import type { ToolLine } from './message'
import type { CodeProjectState } from './project'

type Moment<Given extends unknown[] = []> = Table<Row & { follow(project: CodeProjectState, ...given: Given): unknown }>

/** A project has a session. Its first prompt waits until all who follow are done: settings reach the engine here. */
export const sessionStarts: Moment<[sessionId: string]> = newTable()

/** A project with a session comes into view again, also after a reload. Its files may have changed. */
export const projectReturns: Moment = newTable()

/** The engine is free again, whatever became of the turn: the files may have changed. */
export const turnEnds: Moment = newTable()

/** A tool has succeeded. */
export const toolEnds: Moment<[line: ToolLine]> = newTable()

/** The person ended a project. What runs for it ends here. */
export const projectEnds: Moment = newTable()

/** The engine said something of a project, which has it by now. */
export const engineSays: Moment<[event: EngineEvent]> = newTable()
