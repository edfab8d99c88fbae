import * as v from 'valibot'
import {
  type Ask,
  allPages,
  forEach,
  Id,
  listOf,
  listsWithin,
  MOST_BOARDS,
  parted,
  Text,
  type Tool,
  within,
} from '../tool'

const Entry = v.pipe(
  v.object({ gid: Id, name: Text, email: Text, modified_at: Text }),
  v.transform(({ gid, ...rest }) => ({ id: gid, ...rest })),
)
const Page = v.object({
  data: listOf(Entry),
  next_page: v.nullish(v.object({ offset: v.string() })),
})
const Me = v.object({
  data: v.object({ gid: Id, name: Text, email: Text, workspaces: listOf(v.object({ gid: Id })) }),
})

const all = (ask: Ask, path: string, query: Record<string, string>) =>
  allPages<v.InferOutput<typeof Entry>, string>(async offset => {
    const { data, next_page } = await ask(path, Page, { query: { ...query, limit: 100, offset } })
    return { entries: data, next: next_page?.offset }
  })

/** Its boards are projects, and their lists are sections. */
export const asana: Tool = {
  name: 'Asana',
  base: () => 'https://app.asana.com/api/1.0',
  headers: ({ token }) => ({ Authorization: `Bearer ${token}` }),
  async me(ask) {
    const { gid, name, email } = (await ask('/users/me', Me)).data
    return { id: gid, fullName: name, username: email }
  },
  async boards(ask) {
    const { workspaces } = (await ask('/users/me', Me)).data
    const projects = await forEach(workspaces, async ({ gid: workspace }) => {
      const found = await all(ask, '/projects', { workspace, archived: 'false', opt_fields: 'name,modified_at' })
      return found.map(project => ({ ...project, workspace }))
    })
    const latest = projects.flat().sort((a, b) => (a.modified_at < b.modified_at ? 1 : -1))
    return forEach(latest.slice(0, MOST_BOARDS), async ({ id, name, workspace }) => {
      const sections = await all(ask, `/projects/${id}/sections`, { opt_fields: 'name' })
      return { id: within(workspace, id), name, lists: listsWithin(id, sections) }
    })
  },
  // A project's own list may name whole teams.
  async members(ask, boardId) {
    const path = `/workspaces/${encodeURIComponent(parted(boardId)[0])}/users`
    const users = await all(ask, path, { opt_fields: 'name,email' })
    return users.map(({ id, name, email }) => ({ id, fullName: name, username: email }))
  },
  async create(ask, { listId, title, desc, memberIds, due }) {
    const [project, section] = parted(listId)
    const data = {
      name: title,
      notes: desc,
      assignee: memberIds[0],
      due_on: due,
      projects: [project],
      memberships: [{ project, section }],
    }
    const made = v.object({ data: v.object({ permalink_url: v.string() }) })
    const question = { query: { opt_fields: 'permalink_url' }, body: { data }, makes: true }
    return (await ask('/tasks', made, question)).data.permalink_url
  },
}
