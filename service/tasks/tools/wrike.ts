import * as v from 'valibot'
import { htmlOf } from '../markdown'
import { type AskTool, Id, listOf, MAX_BOARDS, mapInBatches, Text, Titled, type Tool } from '../tool'

const Contact = v.pipe(
  v.object({ id: Id, firstName: Text, lastName: Text, profiles: listOf(v.object({ email: Text })) }),
  v.transform(({ id, firstName, lastName, profiles }) => ({
    id,
    fullName: `${firstName} ${lastName}`.trim(),
    username: profiles[0]?.email ?? '',
  })),
)

const read = async <S extends v.GenericSchema>(ask: AskTool, path: string, entry: S, query = {}) =>
  (await ask(path, v.object({ data: listOf(entry) }), { query })).data

/** Its boards are spaces, and their lists are folders. */
export const wrike: Tool = {
  name: 'Wrike',
  hosts: ['www.wrike.com', 'app-eu.wrike.com', 'app-us2.wrike.com'],
  base: ({ host }) => `https://${host}/api/v4`,
  headers: ({ token }) => ({ Authorization: `Bearer ${token}` }),
  me: async ask => (await ask('/contacts', v.object({ data: v.tuple([Contact]) }), { query: { me: 'true' } })).data[0],
  async boards(ask) {
    const spaces = await read(ask, '/spaces', Titled)
    return mapInBatches(spaces.slice(0, MAX_BOARDS), async space => ({
      ...space,
      lists: await read(ask, `/spaces/${space.id}/folders`, Titled),
    }))
  },
  async members(ask, boardId) {
    const Space = v.object({ id: Id, members: listOf(v.object({ id: Id })) })
    const spaces = await read(ask, '/spaces', Space, { fields: '["members"]' })
    const ids = spaces.find(({ id }) => id === boardId)?.members.map(({ id }) => id) ?? []
    return (await read(ask, '/contacts', Contact)).filter(({ id }) => ids.includes(id))
  },
  async create(ask, { listId, title, desc, memberIds, due }) {
    const form = {
      title,
      description: htmlOf(desc),
      responsibles: JSON.stringify(memberIds),
      ...(due && { dates: JSON.stringify({ due }) }),
    }
    const made = v.object({ data: v.tuple([v.object({ permalink: v.string() })]) })
    const path = `/folders/${encodeURIComponent(listId)}/tasks`
    return (await ask(path, made, { form, isCreation: true })).data[0].permalink
  },
}
