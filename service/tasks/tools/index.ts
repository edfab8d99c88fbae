import type { TaskProvider } from '../../../common/tasks'
import type { Tool } from '../tool'
import { asana } from './asana'
import { clickup } from './clickup'
import { jira } from './jira'
import { linear } from './linear'
import { monday } from './monday'
import { notion } from './notion'
import { todoist } from './todoist'
import { trello } from './trello'
import { wrike } from './wrike'

export const TOOLS: Record<TaskProvider, Tool> = {
  trello,
  clickup,
  asana,
  jira,
  monday,
  notion,
  todoist,
  linear,
  wrike,
}
