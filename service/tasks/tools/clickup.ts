import * as v from 'valibot'
import {
  Id,
  joinIds,
  listOf,
  MAX_BOARDS,
  mapInBatches,
  Named,
  noonOf,
  personSchema,
  splitId,
  Text,
  type Tool,
} from '../tool'

const User = personSchema('id', 'username', 'email')
const Teams = v.object({ teams: listOf(v.object({ id: Id, members: listOf(v.object({ user: User })) })) })
const Lists = v.object({ lists: listOf(Named) })
const Folders = v.object({ folders: listOf(v.object({ name: Text, lists: listOf(Named) })) })

/** Its boards are spaces, and their lists may be in folders. */
export const clickup: Tool = {
  name: 'ClickUp',
  base: () => 'https://api.clickup.com/api/v2',
  headers: ({ token }) => ({ Authorization: token }),
  // ClickUp also answers 401 about things that it doesn't know.
  statusOf: ({ status, body }) => (body?.ECODE === 'OAUTH_027' ? 404 : status),
  me: async ask => (await ask('/user', v.object({ user: User }))).user,
  async boards(ask) {
    const { teams } = await ask('/team', Teams)
    const spaces = await mapInBatches(teams, async team => {
      const found = await ask(`/team/${team.id}/space`, v.object({ spaces: listOf(Named) }))
      return found.spaces.map(({ id, name }) => ({ team: team.id, id, name }))
    })
    return mapInBatches(spaces.flat().slice(0, MAX_BOARDS), async ({ team, id, name }) => {
      const { lists } = await ask(`/space/${id}/list`, Lists)
      const { folders } = await ask(`/space/${id}/folder`, Folders)
      const inside = folders.flatMap(folder =>
        folder.lists.map(list => ({ id: list.id, name: `${folder.name} / ${list.name}` })),
      )
      return { id: joinIds(team, id), name, lists: [...lists, ...inside] }
    })
  },
  // The people of the whole team, since the members of a list lack those who have access through their team.
  async members(ask, boardId) {
    const { teams } = await ask('/team', Teams)
    return teams.find(({ id }) => id === splitId(boardId)[0])?.members.map(({ user }) => user) ?? []
  },
  async create(ask, { listId, title, desc, memberIds, due }) {
    const body = {
      name: title,
      markdown_content: desc,
      assignees: memberIds.map(Number),
      ...(due && { due_date: Date.parse(noonOf(due)), due_date_time: false }),
    }
    const path = `/list/${encodeURIComponent(listId)}/task`
    return (await ask(path, v.object({ url: v.string() }), { body, isCreation: true })).url
  },
}
