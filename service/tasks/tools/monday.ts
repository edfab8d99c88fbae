import * as v from 'valibot'
import { Refusal } from '../../api/refusal'
import { htmlOf } from '../markdown'
import { allPages, askGraphql, Id, listOf, listsOfBoard, personSchema, splitId, Text, Titled, type Tool } from '../tool'

const User = personSchema('id', 'name', 'email')
const Board = v.object({ id: Id, name: Text, type: Text, groups: listOf(Titled) })

const PAGE_SIZE = 100
const CREATE_ITEM = `mutation ($board: ID!, $group: String, $name: String!, $columns: JSON) {
  create_item(board_id: $board, group_id: $group, item_name: $name, column_values: $columns) { id url }
}`

/** Its lists are groups. People and dates go into columns, if the board has any, and the description into a comment. */
export const monday: Tool = {
  name: 'Monday',
  base: () => 'https://api.monday.com/v2',
  headers: ({ token }) => ({ Authorization: token, 'API-Version': '2026-10' }),
  // Monday sends most errors with status 200.
  statusOf({ status, body }) {
    const [error] = body?.errors ?? []
    if (status !== 200 || !error) return status
    const code = String(error.extensions?.code ?? '')
    if (/auth/i.test(code)) return 401
    return /limit|budget|complexity/i.test(code) ? 429 : 400
  },
  me: async ask => (await askGraphql(ask, '{ me { id name email } }', { me: User })).me,
  async boards(ask) {
    const text = `query ($page: Int!) {
      boards(limit: ${PAGE_SIZE}, page: $page, state: active, hierarchy_types: [classic, multi_level]) {
        id name type groups { id title }
      }
    }`
    const boards = await allPages<v.InferOutput<typeof Board>, number>(async (page = 1) => {
      const found = await askGraphql(ask, text, { boards: listOf(Board) }, { page })
      return { entries: found.boards, next: found.boards.length < PAGE_SIZE ? null : page + 1 }
    })
    return boards
      .filter(({ type }) => type === 'board')
      .map(({ id, name, groups }) => ({ id, name, lists: listsOfBoard(id, groups) }))
  },
  async members(ask, boardId) {
    const text = 'query ($ids: [ID!]) { boards(ids: $ids) { owners { id name email } subscribers { id name email } } }'
    const schema = { boards: listOf(v.object({ owners: listOf(User), subscribers: listOf(User) })) }
    const { boards } = await askGraphql(ask, text, schema, { ids: [boardId] })
    const people = boards.flatMap(({ owners, subscribers }) => [...owners, ...subscribers])
    return people.filter(({ id }, at) => people.findIndex(one => one.id === id) === at)
  },
  async create(ask, { listId, title, desc, memberIds, due }) {
    const [board, group] = splitId(listId)
    const schema = { boards: listOf(v.object({ columns: listOf(v.object({ id: Id, type: Text })) })) }
    const text = 'query ($ids: [ID!]) { boards(ids: $ids) { columns { id type } } }'
    const { boards } = await askGraphql(ask, text, schema, { ids: [board] })
    const columnOf = (type: string) => boards[0]?.columns.find(column => column.type === type)?.id
    const [people, date] = [columnOf('people'), columnOf('date')]
    const columns = {
      ...(people &&
        memberIds.length && {
          [people]: { personsAndTeams: memberIds.map(id => ({ id: Number(id), kind: 'person' })) },
        }),
      ...(date && due && { [date]: { date: due } }),
    }
    const made = { create_item: v.object({ id: Id, url: v.string() }) }
    const variables = { board, group, name: title, columns: JSON.stringify(columns) }
    const { create_item: item } = await askGraphql(ask, CREATE_ITEM, made, variables, true)
    if (!desc.trim()) return item.url
    const comment = 'mutation ($id: ID!, $body: String!) { create_update(item_id: $id, body: $body) { id } }'
    try {
      await askGraphql(ask, comment, { create_update: v.object({ id: Id }) }, { id: item.id, body: htmlOf(desc) }, true)
    } catch {
      // The task exists: trying again would create another one.
      throw new Refusal(
        504,
        'O Monday criou a task, mas não confirmou a descrição. Se faltar, copie-a para lá: {endereco}',
        { endereco: item.url },
      )
    }
    return item.url
  },
}
