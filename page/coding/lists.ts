import type { List } from '../chat/shown'
import type { CodeMessage } from './message'
import type { CodeProjectState } from './project'

/** Where each project's conversation is shown. */
export const lists = new WeakMap<CodeProjectState, List<CodeMessage>>()

/** The person has said something: they see it, and what comes of it, wherever they were reading. */
export const followEnd = (project: CodeProjectState) => lists.get(project)?.followEnd()
