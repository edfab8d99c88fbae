import { newTable, type Row, type Table } from '../../kernel/table'
import { projectReturns, turnEnds } from '../moments'
import type { CodeProjectState } from '../project'

/** Whoever shows something of a project's files reads it again: a turn or a command is over, or something was saved. */
export const filesChange: Table<Row & { follow(project: CodeProjectState): unknown }> = newTable()

export const filesChanged = (project: CodeProjectState) => {
  for (const { follow } of filesChange.rows) void follow(project)
}

turnEnds.add({ name: 'files', follow: filesChanged })
projectReturns.add({ name: 'files', follow: filesChanged })
