import * as v from 'valibot'
import { type AskTool, allPages, Id, listOf, listsOfBoard, personSchema, splitId, Text, type Tool } from '../tool'

const Entry = v.object({ id: Id, name: Text, project_id: v.nullish(Id) })

const readAll = (ask: AskTool, path: string) =>
  allPages<v.InferOutput<typeof Entry>, string>(async cursor => {
    const page = v.object({ results: listOf(Entry), next_cursor: v.nullish(v.string()) })
    const { results, next_cursor } = await ask(path, page, { query: { limit: 200, cursor } })
    return { entries: results, next: next_cursor }
  })

/** Its boards are projects, and their lists are sections. The first list is the project itself, which may have no sections. */
export const todoist: Tool = {
  name: 'Todoist',
  base: () => 'https://api.todoist.com/api/v1',
  headers: ({ token }) => ({ Authorization: `Bearer ${token}` }),
  maxDescriptionChars: 16_383,
  me: ask => ask('/user', personSchema('id', 'full_name', 'email')),
  async boards(ask) {
    const [projects, sections] = await Promise.all([readAll(ask, '/projects'), readAll(ask, '/sections')])
    return projects.map(({ id, name }) => {
      const own = sections.filter(({ project_id }) => project_id === id)
      return { id, name, lists: [{ id, name }, ...listsOfBoard(id, own)] }
    })
  },
  // Tasks aren't assigned to anybody, since only shared projects have other people.
  members: async () => [],
  async create(ask, { listId, title, desc, due }) {
    const [project_id, section] = splitId(listId)
    const body = { content: title, description: desc, project_id, section_id: section || undefined, due_date: due }
    const { id } = await ask('/tasks', v.object({ id: Id }), { body, isCreation: true })
    return `https://app.todoist.com/app/task/${id}`
  },
}
