import * as v from 'valibot'
import { Id, listOf, Named, noonOf, personSchema, Text, type Tool } from '../tool'

const Member = personSchema('id', 'fullName', 'username')

export const trello: Tool = {
  name: 'Trello',
  base: () => 'https://api.trello.com/1',
  // Credentials in the address would get into logs.
  headers: ({ apiKey, token }) => ({
    Authorization: `OAuth oauth_consumer_key="${apiKey}", oauth_token="${token}"`,
  }),
  maxDescriptionChars: 16_384,
  me: ask => ask('/members/me', Member),
  boards: ask =>
    ask('/members/me/boards', listOf(v.object({ id: Id, name: Text, lists: listOf(Named) })), {
      query: { filter: 'open', lists: 'open' },
    }),
  members: (ask, boardId) => ask(`/boards/${encodeURIComponent(boardId)}/members`, listOf(Member)),
  async create(ask, { listId, title, desc, memberIds, due }) {
    const body = { idList: listId, name: title, desc, idMembers: memberIds, due: due && noonOf(due) }
    return (await ask('/cards', v.object({ url: v.string() }), { body, isCreation: true })).url
  },
}
