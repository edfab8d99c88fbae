import type { Page } from 'playwright-core'
import { beforeAll, expect } from 'vitest'
import { responseWith, startFakeVendors } from '../service/tasks/fake-vendors'
import { askConcierge, conciergePanel } from './concierge'
import { conversation, newThread, openThread, send, useOwnServer, waitForReply } from './conversation'
import {
  ana,
  newDevice,
  newGate,
  newTestSequence,
  type RunningService,
  signInNewAccount,
  startVelmora,
  temporaryFolder,
} from './kit'
import { type ScriptedApi, type ScriptedRequest, says, startScriptedApi } from './scripted-api'

const test = newTestSequence()

let api: ScriptedApi
let own: ScriptedApi
let velmora: RunningService
let page: Page

const trello = 'api.trello.com/1'
const vendors = await startFakeVendors({
  [`${trello}/members/me`]: { id: 'm1', fullName: 'Ana Prado', username: 'anaprado' },
  [`${trello}/members/me/boards`]: [
    { id: 'b1', name: 'Casa', lists: [{ id: 'l1', name: 'Um dia' }] },
    {
      id: 'b2',
      name: 'Quadro pessoal',
      lists: [
        { id: 'l2', name: 'A fazer' },
        { id: 'l3', name: 'Fazendo' },
      ],
    },
  ],
  [`${trello}/boards/b1/members`]: [{ id: 'm1', fullName: 'Ana Prado', username: 'anaprado' }],
  [`${trello}/boards/b2/members`]: [
    { id: 'm1', fullName: 'Ana Prado', username: 'anaprado' },
    { id: 'm2', fullName: 'Bruna Melo Rocha', username: 'brunam' },
  ],
  [`POST ${trello}/cards`]: { id: 'c1', url: 'https://trello.com/c/abc' },
  'api.todoist.com/api/v1/user': { id: 't', full_name: 'Ana', email: ana.email },
  'api.todoist.com/api/v1/projects': { results: [{ id: 'p', name: 'Estudos' }] },
  'api.todoist.com/api/v1/sections': { results: [] },
  'nos.atlassian.net/rest/api/3/myself': responseWith(401, 'Client must be authenticated to access this resource.'),
})

const draft = {
  titulo: 'Reescrever a promessa da tela inicial',
  descricao: '## Contexto\nOs leitores querem retomar a leitura.',
  prazo: '2027-01-08',
  responsavel: '@bruna melo',
}
const isTaskRequest = ({ question }: ScriptedRequest) => question.startsWith('Transforme uma conversa em uma task')
const answers = (asked: ScriptedRequest) =>
  says(isTaskRequest(asked) ? `Aqui está:\n${JSON.stringify(draft)}` : `Sobre "${asked.question.slice(0, 40)}": sim.`)(
    asked,
  )

beforeAll(async () => {
  ;[api, own] = await Promise.all([startScriptedApi(), startScriptedApi(['llama-casa'])])
  api.answer = own.answer = answers
  velmora = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    TASK_TOOLS_URL: vendors.url,
    MODEL_API_TESTE: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a'] }),
  })
  page = await (await newDevice()).newPage()
  await signInNewAccount(page, velmora.url, ana, velmora.invite)
})

const card = () => conversation(page).locator('.task-card').last()
const button = (name: string) => card().getByRole('button', { name, exact: true })
const cardRequests = () => vendors.requests.filter(({ path }) => path === `${trello}/cards`)

test('a person without a project tool connects one, and wrong credentials show an error', async () => {
  await newThread(page, 'Leitura')
  await send(page, 'O que os leitores querem?')
  await waitForReply(page)
  await send(page, '/task')
  await conversation(page).getByText('Nenhum app de projetos conectado ainda.').waitFor()
  await button('Abrir Integrações').click()

  const dialog = page.getByRole('dialog')
  await dialog.getByRole('button', { name: 'Jira' }).click()
  await dialog.getByLabel('Domínio do Jira').fill('nos')
  await dialog.getByRole('button', { name: 'Conectar', exact: true }).click()
  await dialog.getByText('Preencha todos os campos.').waitFor()
  await dialog.getByLabel('E-mail da conta Atlassian').fill(ana.email)
  await dialog.getByLabel('API token').fill('velho')
  await dialog.getByRole('button', { name: 'Conectar', exact: true }).click()
  await dialog.getByText('O Jira recusou as credenciais.').waitFor()
  expect(await dialog.getByLabel('API token').inputValue()).toBe('velho')

  await dialog.getByRole('button', { name: 'Todoist' }).click()
  await dialog.getByLabel('API token').fill('novo')
  await dialog.getByRole('button', { name: 'Conectar', exact: true }).click()
  await dialog.getByText(`Conectada como ${ana.email}.`).waitFor()

  await dialog.getByRole('button', { name: 'Trello' }).click()
  await dialog.getByLabel('API key do Trello').fill('chave')
  await dialog.getByLabel('Token', { exact: true }).fill('senha')
  await dialog.getByRole('button', { name: 'Conectar', exact: true }).click()
  await dialog.getByText('Conectada como @anaprado.').waitFor()
  expect(await dialog.getByLabel('Token', { exact: true }).inputValue()).toBe('')
  await page.getByRole('button', { name: 'Fechar' }).click()
})

test('a task is drafted from a conversation, and can be edited while the thread continues', async () => {
  await send(page, '/TASK   para a Bruna, até sexta')
  await card().getByText('Analisei a conversa — task pronta para o Trello').waitFor()
  await card().getByText('Bruna Melo Rocha').waitFor()
  expect(await card().innerText()).toMatch(/Quadro pessoal \(quadro pessoal\)[\s\S]*08 de jan\./)
  const question = api.requests.find(isTaskRequest)!.question
  expect(question).toContain('"para a Bruna, até sexta"')
  expect(question).toContain('O que os leitores querem?')

  await button('Editar').click()
  await card().getByLabel('Título').fill('')
  await button('Criar no Trello').click()
  await card().getByText('Dê um título à task.').waitFor()
  await card().getByLabel('Título').fill('Nova promessa')
  await card().getByText('Dê um título à task.').waitFor({ state: 'detached' })
  await card().getByLabel(/^App/).selectOption('Todoist')
  await card().getByText('task pronta para o Todoist').waitFor()
  await card().getByLabel(/^App/).selectOption('Trello')
  await card().getByText('task pronta para o Trello').waitFor()
  // If the assigned person isn't on the chosen board, nobody else is assigned.
  await card().getByLabel('Quadro').selectOption('Casa')
  await card().getByLabel('Responsável').getByText('Ana Prado').waitFor({ state: 'attached' })
  expect(await card().getByLabel('Responsável').inputValue()).toBe('')
  await card().getByLabel('Quadro').selectOption('Quadro pessoal')
  await card().getByLabel('Lista').selectOption('Fazendo')
  // The typed text is kept while another thread is opened and the conversation continues.
  await newThread(page, 'Outra')
  await openThread(page, 'Leitura')
  await send(page, 'E mais?')
  await waitForReply(page)
  expect(await card().getByLabel('Título').inputValue()).toBe('Nova promessa')
  await card().getByText('via sua conta').waitFor()
  const creation = page.waitForRequest('**/task/create')
  await button('Criar no Trello').click()
  expect((await creation).postDataJSON()).toMatchObject({ source: 'user', site: `https://${trello}` })
  const link = card().getByRole('link', { name: 'Abrir no Trello' })
  expect(await link.getAttribute('href')).toBe('https://trello.com/c/abc')
  expect(cardRequests().map(({ body }) => body)).toEqual([
    { idList: 'l3', name: 'Nova promessa', desc: draft.descricao, idMembers: ['m2'], due: '2027-01-08T12:00:00.000Z' },
  ])
})

test('the concierge learns that the task it asked for waits for the person’s review, and prepares no other meanwhile', async () => {
  const report = new Promise<string>(done => {
    api.answer = asked => {
      if (!String(asked.body.messages[0].content).startsWith('Você é o Concierge')) return answers(asked)
      const isReport = asked.question.startsWith('[RELATÓRIO')
      if (isReport) done(asked.question)
      const tasks = ['ligar para os leitores', 'escrever a eles'].map(text => `[[ACAO:enviar-prompt::/task ${text}]]`)
      says(isReport ? 'Revise o cartão.' : tasks.join('\n'))(asked)
    }
  })
  await askConcierge(page, 'Crie tarefas para ligar para os leitores e escrever a eles')
  expect(await report).toMatch(/OK: .*ainda não criada.*FALHOU: .*outra ainda espera/)
  await conciergePanel(page).getByText('Revise o cartão.').waitFor()
  await button('Editar').waitFor()
  // In another thread, the person stays where they are, and a notice leads to the task.
  await newThread(page, 'Pão')
  await askConcierge(page, 'Crie uma tarefa para comprar pão')
  await page.getByText('Na thread "Leitura", uma task espera').click()
  await button('Editar').waitFor()
  await conciergePanel(page).getByRole('button', { name: 'Fechar' }).click()
  api.answer = answers
})

test('if the tool doesn’t answer, the task isn’t created twice, and an old card creates none', async () => {
  const people = newGate()
  await page.route(/board-members/, route => people.opened.then(() => route.continue()))
  await send(page, '/task de novo')
  await card().getByText('último usado').or(card().getByText('quadro pessoal')).first().waitFor()
  await button('Editar').click()
  await card().getByLabel('Título').fill('Promessa nova')
  vendors.script[`POST ${trello}/cards`] = 'hangs up'
  await button('Criar no Trello').click()
  // The list of the board's members arrives only after the click.
  people.open()
  await card().getByText('O Trello não confirmou a criação.').waitFor()
  expect(cardRequests().at(-1)!.body.idMembers).toEqual(['m2'])
  const before = cardRequests().length
  await button('Criar no Trello').click()
  await page.getByRole('dialog', { name: 'Criar a task outra vez?' }).getByRole('button', { name: 'Cancelar' }).click()
  expect(cardRequests()).toHaveLength(before)

  await page.reload()
  await card().getByText('A criação desta task ficou sem resposta.').waitFor()
  await card().getByText('Promessa nova').waitFor()
  await button('Criar no Trello').click()
  await page.getByRole('dialog', { name: /^Este formulário expirou/ }).waitFor()
  await page.getByRole('button', { name: 'OK' }).click()
  expect(cardRequests()).toHaveLength(before)
})

test('a Vault thread’s task is drafted by the person’s own server, and sent only after confirmation', async () => {
  vendors.script[`POST ${trello}/cards`] = { id: 'c2', url: 'javascript:alert(1)' }
  await useOwnServer(page, own)
  await newThread(page, 'Segredo', 'Modo Cofre')
  const [cloudCount, ownCount] = [api.requests.length, own.requests.length]
  const before = cardRequests().length
  await send(page, '/task ligar para o médico')
  await card().getByText(draft.titulo).waitFor()
  expect(own.requests.slice(ownCount).filter(isTaskRequest)).toHaveLength(1)
  expect(api.requests).toHaveLength(cloudCount)
  await button('Criar no Trello').click()
  const question = page.getByRole('dialog', { name: 'Enviar esta task para o Trello?' })
  await question.getByRole('button', { name: 'Cancelar' }).click()
  expect(cardRequests()).toHaveLength(before)
  await button('Criar no Trello').click()
  await question.getByRole('button', { name: 'Enviar' }).click()
  await card().getByText('Task criada no Trello!').waitFor()
  // Only web addresses become links.
  expect(await card().getByRole('link').count()).toBe(0)
})

test('a task that a person keeps out of a room stays theirs once it is created', async () => {
  await newThread(page, 'Equipe')
  await send(page, 'Quem faz o quê?')
  await waitForReply(page)
  await page.getByRole('button', { name: 'Co-Op: colaborar nesta thread' }).click()
  await page.getByRole('button', { name: 'Iniciar nova sessão CO-OP' }).click()
  await page.getByRole('button', { name: 'Sair da sessão' }).click()
  await send(page, '/task falar com o chefe')
  await button('Criar no Trello').waitFor()
  await page.getByRole('button', { name: 'Reabrir coop' }).click()
  await page.getByRole('button', { name: 'Manter só comigo' }).click()
  await page.getByText('Sessão reaberta').waitFor()
  const onlyMine = conversation(page).getByText('Só você', { exact: true })
  expect(await onlyMine.count()).toBe(2)
  await button('Criar no Trello').click()
  await card().getByText('Task criada no Trello!').waitFor()
  expect(await onlyMine.count()).toBe(2)
})
