import * as v from 'valibot'
import { allPages, askGraphql, Id, listOf, listsOfBoard, Named, personSchema, splitId, Text, type Tool } from '../tool'

const User = personSchema('id', 'name', 'displayName')
const Team = v.object({ id: Id, name: Text, states: v.object({ nodes: listOf(Named) }) })

/** Its boards are teams, and their lists are the states of an issue. */
export const linear: Tool = {
  name: 'Linear',
  base: () => 'https://api.linear.app/graphql',
  headers: ({ token }) => ({ Authorization: token }),
  statusOf({ status, body }) {
    const code = body?.errors?.[0]?.extensions?.code
    if (code === 'RATELIMITED') return 429
    if (code === 'AUTHENTICATION_ERROR') return 401
    return status === 200 && body?.errors?.length ? 400 : status
  },
  me: async ask => (await askGraphql(ask, '{ viewer { id name displayName } }', { viewer: User })).viewer,
  boards: async ask => {
    // Short pages, since each nested list multiplies the cost of a query.
    const text = `query ($after: String) {
      teams(first: 50, after: $after) {
        nodes { id name states(first: 50) { nodes { id name } } } pageInfo { hasNextPage endCursor }
      }
    }`
    const pageInfo = v.object({ hasNextPage: v.boolean(), endCursor: v.nullish(v.string()) })
    const schema = { teams: v.object({ nodes: listOf(Team), pageInfo }) }
    const teams = await allPages<v.InferOutput<typeof Team>, string>(async after => {
      const { nodes, pageInfo } = (await askGraphql(ask, text, schema, { after })).teams
      return { entries: nodes, next: pageInfo.hasNextPage ? pageInfo.endCursor : null }
    })
    return teams.map(({ id, name, states }) => ({ id, name, lists: listsOfBoard(id, states.nodes) }))
  },
  async members(ask, id) {
    const text = 'query ($id: String!) { team(id: $id) { members(first: 250) { nodes { id name displayName } } } }'
    const schema = { team: v.object({ members: v.object({ nodes: listOf(User) }) }) }
    return (await askGraphql(ask, text, schema, { id })).team.members.nodes
  },
  async create(ask, { listId, title, desc, memberIds, due }) {
    const [teamId, stateId] = splitId(listId)
    const text = 'mutation ($input: IssueCreateInput!) { issueCreate(input: $input) { success issue { url } } }'
    const input = { teamId, stateId, title, description: desc, assigneeId: memberIds[0], dueDate: due }
    const made = { issueCreate: v.object({ issue: v.object({ url: v.string() }) }) }
    return (await askGraphql(ask, text, made, { input }, true)).issueCreate.issue.url
  },
}
