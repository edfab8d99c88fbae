import { expect, test } from 'vitest'
import { type ReceivedRequest, responseWith, startFakeVendors } from '../fake-vendors'
import { linear } from './linear'
import { monday } from './monday'

const vendors = await startFakeVendors()
const task = { title: 'Ligar', desc: 'Um passo', memberIds: ['7'], due: '2027-01-08' }

/** Answers a query by the field that it asks for. */
const graph =
  (answers: Record<string, unknown>) =>
  ({ body }: ReceivedRequest) => {
    const [field, answer] = Object.entries(answers).find(([name]) => new RegExp(`\\b${name}\\b`).test(body.query))!
    if (answer === 'hangs up') return answer
    return answer && typeof answer === 'object' && 'status' in answer ? answer : { data: { [field]: answer } }
  }

test('Monday: groups as lists, and columns found by their types', async () => {
  const user = { id: '7', name: 'Bruna', email: 'b@exemplo.com' }
  const board = {
    id: '1',
    name: 'Site',
    type: 'board',
    groups: [{ id: 'topics', title: 'A fazer' }],
    columns: [
      { id: 'quem', type: 'people' },
      { id: 'quando', type: 'date' },
    ],
    owners: [user],
    subscribers: [user, { id: '8', name: 'Ana', email: 'a@exemplo.com' }],
  }
  const answers: Record<string, unknown> = {
    create_item: { id: '5', url: 'https://nos.monday.com/boards/1/pulses/5' },
    create_update: { id: '6' },
    boards: [board, { ...board, id: '2', type: 'document' }],
    me: user,
  }
  vendors.script = { 'api.monday.com/v2': graph(answers) }
  const ask = vendors.ask(monday, { token: 'T' })
  expect(await monday.me(ask)).toEqual({ id: '7', fullName: 'Bruna', username: 'b@exemplo.com' })
  expect(await monday.boards(ask)).toEqual([{ id: '1', name: 'Site', lists: [{ id: '1/topics', name: 'A fazer' }] }])
  expect((await monday.members(ask, '1')).map(({ id }) => id)).toEqual(['7', '8'])
  const create = () => monday.create(ask, { ...task, listId: '1/topics' }, {})
  expect(await create()).toBe('https://nos.monday.com/boards/1/pulses/5')
  const { variables } = vendors.requests.find(({ body }) => /create_item/.test(body.query))!.body
  expect(variables).toMatchObject({ board: '1', group: 'topics', name: 'Ligar' })
  expect(JSON.parse(variables.columns)).toEqual({
    quem: { personsAndTeams: [{ id: 7, kind: 'person' }] },
    quando: { date: '2027-01-08' },
  })
  expect(vendors.requests.at(-1)).toMatchObject({
    headers: { authorization: 'T', 'api-version': '2026-10' },
    body: { variables: { id: '5', body: '<p>Um passo</p>' } },
  })

  const error = (code: string) => responseWith(200, { errors: [{ message: 'Não pode', extensions: { code } }] })
  for (const answer of [error('InvalidArgumentException'), 'hangs up']) {
    answers.create_update = answer
    vendors.requests.length = 0
    await expect(create()).rejects.toMatchObject({ status: 504 })
    expect(vendors.requests.filter(({ body }) => /create_update/.test(body.query))).toHaveLength(1)
  }
  answers.create_item = error('UserUnauthorizedException')
  await expect(create()).rejects.toThrow('O Monday recusou as credenciais.')
  answers.create_item = error('ColumnValueException')
  await expect(create()).rejects.toThrow('O Monday recusou o pedido: Não pode')
})

test('Linear: teams with their states, page by page', async () => {
  const team = (id: string) => ({ id, name: `Time ${id}`, states: { nodes: [{ id: `s${id}`, name: 'Backlog' }] } })
  const answers: Record<string, unknown> = {
    issueCreate: { success: true, issue: { url: 'https://linear.app/nos/issue/N-1' } },
    team: { members: { nodes: [{ id: '7', name: 'Bruna Rocha', displayName: 'bruna' }] } },
  }
  vendors.script = {
    'api.linear.app/graphql': (request: ReceivedRequest) => {
      if (!/\bteams\b/.test(request.body.query)) return graph(answers)(request)
      const isSecond = request.body.variables.after === 'fim'
      const pageInfo = { hasNextPage: !isSecond, endCursor: 'fim' }
      return { data: { teams: { nodes: [team(isSecond ? '2' : '1')], pageInfo } } }
    },
  }
  const ask = vendors.ask(linear, { token: 'lin_api_1' })
  expect((await linear.boards(ask)).map(({ lists }) => lists[0].id)).toEqual(['1/s1', '2/s2'])
  expect(await linear.members(ask, '1')).toEqual([{ id: '7', fullName: 'Bruna Rocha', username: 'bruna' }])
  const create = () => linear.create(ask, { ...task, listId: '1/s1' }, {})
  expect(await create()).toBe('https://linear.app/nos/issue/N-1')
  expect(vendors.requests.at(-1)!.body.variables.input).toEqual({
    teamId: '1',
    stateId: 's1',
    title: 'Ligar',
    description: 'Um passo',
    assigneeId: '7',
    dueDate: '2027-01-08',
  })
  answers.issueCreate = responseWith(400, { errors: [{ message: 'x', extensions: { code: 'RATELIMITED' } }] })
  await expect(create()).rejects.toThrow('O Linear recebeu pedidos demais.')
})
