import { expect, test } from 'vitest'
import { responseWith, startFakeVendors } from '../fake-vendors'
import { asana } from './asana'
import { clickup } from './clickup'
import { jira } from './jira'
import { notion } from './notion'
import { todoist } from './todoist'
import { trello } from './trello'
import { wrike } from './wrike'

const vendors = await startFakeVendors()
const task = { title: 'Ligar', desc: '## Contexto\n- **Um** passo', memberIds: ['7'], due: '2027-01-08' }

test('Trello: boards with their lists, and a card that is due at noon', async () => {
  const at = 'api.trello.com/1'
  vendors.script = {
    [`${at}/members/me`]: { id: 'm', fullName: 'Ana Prado', username: 'ana' },
    [`${at}/members/me/boards`]: [{ id: 'b', name: 'Site', closed: false, lists: [{ id: 'l', name: 'A fazer' }] }],
    [`${at}/boards/b/members`]: [{ id: '7', fullName: 'Bruna', username: 'bruna' }],
    [`POST ${at}/cards`]: { id: 'c', url: 'https://trello.com/c/1' },
  }
  const ask = vendors.ask(trello, { apiKey: 'K', token: 'T' })
  expect(await trello.me(ask)).toEqual({ id: 'm', fullName: 'Ana Prado', username: 'ana' })
  expect(await trello.boards(ask)).toEqual([{ id: 'b', name: 'Site', lists: [{ id: 'l', name: 'A fazer' }] }])
  expect(vendors.last(`${at}/members/me/boards`)).toMatchObject({
    query: { filter: 'open', lists: 'open' },
    headers: { authorization: 'OAuth oauth_consumer_key="K", oauth_token="T"' },
  })
  expect(await trello.members(ask, 'b')).toHaveLength(1)
  expect(await trello.create(ask, { ...task, listId: 'l' }, {})).toBe('https://trello.com/c/1')
  expect(vendors.last(`${at}/cards`).body).toEqual({
    idList: 'l',
    name: 'Ligar',
    desc: task.desc,
    idMembers: ['7'],
    due: '2027-01-08T12:00:00.000Z',
  })
})

test('ClickUp: spaces with lists in and outside of folders, and members of the whole team', async () => {
  const at = 'api.clickup.com/api/v2'
  const user = { id: 7, username: 'Bruna Rocha', email: 'bruna@exemplo.com' }
  vendors.script = {
    [`${at}/user`]: { user },
    [`${at}/team`]: { teams: [{ id: '1', name: 'Nós', members: [{ user }] }] },
    [`${at}/team/1/space`]: { spaces: [{ id: '2', name: 'Site' }] },
    [`${at}/space/2/folder`]: { folders: [{ id: '3', name: 'Loja', lists: [{ id: '4', name: 'A fazer' }] }] },
    [`${at}/space/2/list`]: { lists: [{ id: '5', name: 'Ideias' }] },
    [`POST ${at}/list/4/task`]: { id: 'x', url: 'https://app.clickup.com/t/x' },
  }
  const ask = vendors.ask(clickup, { token: 'pk_1' })
  const [board] = await clickup.boards(ask)
  expect(board.lists).toEqual([
    { id: '5', name: 'Ideias' },
    { id: '4', name: 'Loja / A fazer' },
  ])
  expect(await clickup.members(ask, board.id)).toEqual([
    { id: '7', fullName: 'Bruna Rocha', username: 'bruna@exemplo.com' },
  ])
  expect(await clickup.create(ask, { ...task, listId: '4' }, {})).toBe('https://app.clickup.com/t/x')
  const { headers, body } = vendors.last(`${at}/list/4/task`)
  expect(headers.authorization).toBe('pk_1')
  expect(body).toMatchObject({ assignees: [7], due_date: Date.UTC(2027, 0, 8, 12), due_date_time: false })
})

test('Asana: pages of projects, the latest first, and a task in a section', async () => {
  const at = 'app.asana.com/api/1.0'
  vendors.script = {
    [`${at}/users/me`]: { data: { gid: '1', name: 'Ana', email: 'ana@exemplo.com', workspaces: [{ gid: '9' }] } },
    [`${at}/projects`]: ({ query }: { query: { offset?: string } }) =>
      query.offset
        ? { data: [{ gid: '3', name: 'Novo', modified_at: '2026-12-01T00:00:00Z' }], next_page: null }
        : { data: [{ gid: '2', name: 'Velho', modified_at: '2025-01-01T00:00:00Z' }], next_page: { offset: 'o' } },
    [`${at}/projects/2/sections`]: { data: [] },
    [`${at}/projects/3/sections`]: { data: [{ gid: '4', name: 'A fazer' }] },
    [`${at}/workspaces/9/users`]: { data: [{ gid: '7', name: 'Bruna', email: 'b@exemplo.com' }] },
    [`POST ${at}/tasks`]: { data: { gid: '5', permalink_url: 'https://app.asana.com/0/3/5' } },
  }
  const ask = vendors.ask(asana, { token: 'T' })
  const boards = await asana.boards(ask)
  expect(boards.map(({ name }) => name)).toEqual(['Novo', 'Velho'])
  expect((await asana.members(ask, boards[0].id))[0].fullName).toBe('Bruna')
  const url = await asana.create(ask, { ...task, listId: boards[0].lists[0].id }, {})
  expect(url).toBe('https://app.asana.com/0/3/5')
  expect(vendors.last(`${at}/tasks`).body.data).toMatchObject({
    assignee: '7',
    due_on: '2027-01-08',
    memberships: [{ project: '3', section: '4' }],
  })
})

test('Jira: kinds of issues as lists, and a description as a document', async () => {
  const at = 'nos.atlassian.net/rest/api/3'
  vendors.script = {
    [`${at}/project/search`]: { values: [{ id: '10', key: 'SITE', name: 'Site' }], isLast: true },
    [`${at}/issue/createmeta/10/issuetypes`]: {
      issueTypes: [
        { id: '1', name: 'Tarefa', subtask: false },
        { id: '2', name: 'Subtarefa', subtask: true },
      ],
    },
    [`${at}/user/assignable/search`]: [{ accountId: '7', displayName: 'Bruna' }],
    [`POST ${at}/issue`]: { id: '99', key: 'SITE-4', self: 'https://nos.atlassian.net/rest/api/3/issue/99' },
  }
  const credentials = { domain: 'https://Nos.atlassian.net/jira', email: 'ana@exemplo.com', token: 'T' }
  const ask = vendors.ask(jira, credentials)
  const [board] = await jira.boards(ask)
  expect(board).toEqual({ id: 'SITE', name: 'Site', lists: [{ id: '10/1', name: 'Tarefa' }] })
  expect(await jira.members(ask, board.id)).toEqual([{ id: '7', fullName: 'Bruna', username: '' }])
  expect(await jira.create(ask, { ...task, listId: '10/1' }, credentials)).toBe(
    'https://nos.atlassian.net/browse/SITE-4',
  )
  const { headers, body } = vendors.last(`${at}/issue`)
  expect(headers.authorization).toBe(`Basic ${btoa('ana@exemplo.com:T')}`)
  expect(body.fields).toMatchObject({ project: { id: '10' }, issuetype: { id: '1' }, duedate: '2027-01-08' })
  expect(body.fields.description.content).toEqual([
    { type: 'heading', attrs: { level: 2 }, content: [{ type: 'text', text: 'Contexto' }] },
    {
      type: 'bulletList',
      content: [
        {
          type: 'listItem',
          content: [
            {
              type: 'paragraph',
              content: [
                { type: 'text', text: 'Um', marks: [{ type: 'strong' }] },
                { type: 'text', text: ' passo' },
              ],
            },
          ],
        },
      ],
    },
  ])
  await jira.create(ask, { ...task, desc: '1. Ligar\n   - de manhã\n2. Anotar', listId: '10/1' }, credentials)
  const { content } = vendors.last(`${at}/issue`).body.fields.description
  expect(content.map(({ attrs }: { attrs?: object }) => attrs)).toEqual([{ order: 1 }, undefined, { order: 2 }])

  vendors.script[`${at}/project/search`] = responseWith(
    200,
    { values: [] },
    { 'x-seraph-loginreason': 'AUTHENTICATED_FAILED' },
  )
  await expect(jira.boards(ask)).rejects.toThrow('O Jira recusou as credenciais.')
  for (const domain of [
    'mau.exemplo.com',
    'a.b',
    'x@mau.com',
    'nos.atlassian.net.mau.com',
    '127.0.0.1',
    'http://nos',
  ]) {
    await expect(jira.me(vendors.ask(jira, { ...credentials, domain }))).rejects.toThrow('empresa.atlassian.net')
  }
})

test('Notion: databases with their states, whatever their properties are called', async () => {
  const at = 'api.notion.com/v1'
  const source = {
    object: 'data_source',
    id: 'd',
    title: [{ plain_text: 'Tarefas' }],
    properties: {
      Nome: { id: 'title', type: 'title', title: {} },
      Fase: { id: 'f', type: 'status', status: { options: [{ id: 's', name: 'A fazer' }] } },
      Quem: { id: 'q', type: 'people', people: {} },
      Quando: { id: 'w', type: 'date', date: {} },
    },
  }
  vendors.script = {
    [`${at}/users/me`]: { id: 'b', type: 'bot', name: 'Velmora', bot: { owner: { type: 'workspace' } } },
    [`POST ${at}/search`]: { results: [source, { ...source, id: 'e', properties: {} }], next_cursor: null },
    [`${at}/users`]: {
      results: [
        { id: '7', type: 'person', name: 'Bruna', person: { email: 'b@exemplo.com' } },
        { id: 'b', type: 'bot', name: 'Velmora', bot: {} },
      ],
      next_cursor: null,
    },
    [`${at}/data_sources/d`]: source,
    [`POST ${at}/pages`]: { id: 'p', url: 'https://www.notion.so/p' },
  }
  const ask = vendors.ask(notion, { token: 'ntn_1' })
  expect(await notion.me(ask)).toEqual({ id: 'b', fullName: 'Velmora', username: '' })
  expect((await notion.boards(ask)).map(({ lists }) => lists)).toEqual([
    [{ id: 'd/s', name: 'A fazer' }],
    [{ id: 'e', name: 'Tarefas' }],
  ])
  expect(await notion.members(ask, 'd')).toHaveLength(1)
  expect(await notion.create(ask, { ...task, listId: 'd/s' }, {})).toBe('https://www.notion.so/p')
  const { headers, body } = vendors.last(`${at}/pages`)
  expect(headers['notion-version']).toBe('2026-03-11')
  expect(body).toEqual({
    parent: { type: 'data_source_id', data_source_id: 'd' },
    markdown: task.desc,
    properties: {
      Nome: { title: [{ text: { content: 'Ligar' } }] },
      Fase: { status: { name: 'A fazer' } },
      Quem: { people: [{ id: '7' }] },
      Quando: { date: { start: '2027-01-08' } },
    },
  })
})

test('Todoist: a project is a list too, and the address of a new task has its id', async () => {
  const at = 'api.todoist.com/api/v1'
  vendors.script = {
    [`${at}/projects`]: { results: [{ id: 'p', name: 'Casa' }], next_cursor: null },
    [`${at}/sections`]: { results: [{ id: 's', name: 'Cozinha', project_id: 'p' }], next_cursor: null },
    [`POST ${at}/tasks`]: { id: 't1', content: 'Ligar' },
  }
  const ask = vendors.ask(todoist, { token: 'T' })
  const [board] = await todoist.boards(ask)
  expect(board.lists.map(({ id }) => id)).toEqual(['p', 'p/s'])
  expect(await todoist.create(ask, { ...task, listId: 'p/s' }, {})).toBe('https://app.todoist.com/app/task/t1')
  expect(vendors.last(`${at}/tasks`).body).toMatchObject({ project_id: 'p', section_id: 's', due_date: '2027-01-08' })
})

test('Wrike: spaces with folders, and a task as a form', async () => {
  const at = 'app-eu.wrike.com/api/v4'
  vendors.script = {
    [`${at}/spaces`]: { data: [{ id: 'S', title: 'Site', members: [{ id: '7' }] }] },
    [`${at}/spaces/S/folders`]: { data: [{ id: 'F', title: 'Loja' }] },
    [`${at}/contacts`]: {
      data: [
        { id: '7', firstName: 'Bruna', lastName: 'Rocha', profiles: [{ email: 'b@exemplo.com' }] },
        { id: '8', firstName: 'Outro', lastName: '' },
      ],
    },
    [`POST ${at}/folders/F/tasks`]: { data: [{ id: 'T', permalink: 'https://www.wrike.com/open.htm?id=1' }] },
  }
  const ask = vendors.ask(wrike, { token: 'T', host: 'app-eu.wrike.com' })
  expect(await wrike.boards(ask)).toEqual([{ id: 'S', name: 'Site', lists: [{ id: 'F', name: 'Loja' }] }])
  expect(await wrike.members(ask, 'S')).toEqual([{ id: '7', fullName: 'Bruna Rocha', username: 'b@exemplo.com' }])
  const desc = `${task.desc}\n2. Anotar 10**3 a 10**6`
  expect(await wrike.create(ask, { ...task, desc, listId: 'F' }, {})).toBe('https://www.wrike.com/open.htm?id=1')
  expect(vendors.last(`${at}/folders/F/tasks`).body).toEqual({
    title: 'Ligar',
    description:
      '<h2>Contexto</h2><ul><li><strong>Um</strong> passo</li></ul><ol start="2"><li>Anotar 10**3 a 10**6</li></ol>',
    responsibles: '["7"]',
    dates: '{"due":"2027-01-08"}',
  })
})
