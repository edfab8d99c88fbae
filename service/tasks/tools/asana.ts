import * as v from 'valibot'
import {
  type AskTool,
  allPages,
  Id,
  joinIds,
  listOf,
  listsOfBoard,
  MAX_BOARDS,
  mapInBatches,
  personSchema,
  splitId,
  Text,
  type Tool,
} from '../tool'

const User = personSchema('gid', 'name', 'email')
const Entry = v.pipe(
  v.object({ gid: Id, name: Text, modified_at: Text }),
  v.transform(({ gid, ...rest }) => ({ id: gid, ...rest })),
)

const readAll = <S extends v.GenericSchema>(ask: AskTool, path: string, entry: S, query: Record<string, string>) => {
  const page = v.object({ data: listOf(entry), next_page: v.nullish(v.object({ offset: v.string() })) })
  return allPages<v.InferOutput<S>, string>(async offset => {
    const { data, next_page } = await ask(path, page, { query: { ...query, limit: 100, offset } })
    return { entries: data, next: next_page?.offset }
  })
}

/** Its boards are projects, and their lists are sections. */
export const asana: Tool = {
  name: 'Asana',
  base: () => 'https://app.asana.com/api/1.0',
  headers: ({ token }) => ({ Authorization: `Bearer ${token}` }),
  me: async ask => (await ask('/users/me', v.object({ data: User }))).data,
  async boards(ask) {
    const me = v.object({ data: v.object({ workspaces: listOf(v.object({ gid: Id })) }) })
    const { data } = await ask('/users/me', me)
    const projects = await mapInBatches(data.workspaces, async ({ gid: workspace }) => {
      const found = await readAll(ask, '/projects', Entry, {
        workspace,
        archived: 'false',
        opt_fields: 'name,modified_at',
      })
      return found.map(project => ({ ...project, workspace }))
    })
    const latest = projects.flat().sort((a, b) => (a.modified_at < b.modified_at ? 1 : -1))
    return mapInBatches(latest.slice(0, MAX_BOARDS), async ({ id, name, workspace }) => {
      const sections = await readAll(ask, `/projects/${id}/sections`, Entry, { opt_fields: 'name' })
      return { id: joinIds(workspace, id), name, lists: listsOfBoard(id, sections) }
    })
  },
  // The people of the workspace, since the members of a project may be whole teams.
  members: (ask, boardId) =>
    readAll(ask, `/workspaces/${encodeURIComponent(splitId(boardId)[0])}/users`, User, { opt_fields: 'name,email' }),
  async create(ask, { listId, title, desc, memberIds, due }) {
    const [project, section] = splitId(listId)
    const data = {
      name: title,
      notes: desc,
      assignee: memberIds[0],
      due_on: due,
      projects: [project],
      memberships: [{ project, section }],
    }
    const made = v.object({ data: v.object({ permalink_url: v.string() }) })
    const question = { query: { opt_fields: 'permalink_url' }, body: { data }, isCreation: true }
    return (await ask('/tasks', made, question)).data.permalink_url
  },
}
