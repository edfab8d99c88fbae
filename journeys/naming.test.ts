import type { Page } from 'playwright-core'
import { beforeAll, expect } from 'vitest'
import {
  conversation,
  isStored,
  newThread,
  openThread,
  promptBox,
  send,
  useOwnServer,
  waitForReply,
} from './conversation'
import {
  ana,
  newDevice,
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
let service: RunningService
let page: Page

/** Answers the background jobs, which are recognised by the form that they ask for. */
const answerSideJob = ({ question }: ScriptedRequest) =>
  question.includes('"prompt":')
    ? '[{"titulo": "Ver os preços", "descricao": "Compara", "prompt": "Quanto custa cada uma?"}]'
    : question.startsWith('A pessoa pediu')
      ? '{"titulo": "Férias da família", "descricao": "Tudo sobre maio", "tags": ["#Férias"]}'
      : '{"titulo": "Viagem a Lisboa", "descricao": "Roteiro para maio", "tags": ["lisboa", "viagem"]}'

const answers = (asked: ScriptedRequest) =>
  says(asked.body.stream ? `Sobre "${asked.question}": sim.` : answerSideJob(asked))(asked)

beforeAll(async () => {
  ;[api, own] = await Promise.all([startScriptedApi(), startScriptedApi(['llama-casa'])])
  api.answer = own.answer = answers
  service = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_NUVEM: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a'] }),
  })
  page = await (await newDevice()).newPage()
  await signInNewAccount(page, service.url, ana, service.invite)
})

const title = () => page.getByLabel('Título da thread').inputValue()
const reads = (text: string) => conversation(page).getByText(text).first().waitFor()

test('the first prompt names and tags its thread, and a prompt can ask for a new name', async () => {
  await page.getByRole('button', { name: 'Criar minha primeira thread' }).click()
  await page.getByRole('button', { name: /^Sincronizada/ }).click()
  await send(page, 'O que ver em Lisboa?')
  await expect.poll(title).toBe('Viagem a Lisboa')
  await waitForReply(page)
  await page.getByRole('button', { name: 'Voltar', exact: true }).first().click()
  const card = page.getByLabel('Viagem a Lisboa', { exact: true })
  await expect.poll(() => card.innerText()).toMatch(/lisboa[\s\S]*viagem/)

  await openThread(page, 'Viagem a Lisboa')
  const before = api.requests.filter(one => one.body.stream).length
  await send(page, 'Renomeie esta conversa para algo mais nosso')
  await reads('Thread atualizada com base na conversa inteira!')
  await expect.poll(title).toBe('Férias da família')
  await waitForReply(page)
  expect(api.requests.filter(one => one.body.stream)).toHaveLength(before)

  for (const name of ['Viagem a Lisboa', 'Férias da família']) {
    await page.getByRole('button', { name: 'Desfazer' }).click()
    await expect.poll(title).toBe(name)
  }
})

test('a tag being typed on a card is kept when a model adds others', async () => {
  const naming = new Promise<ScriptedRequest>(done => {
    api.answer = asked => (asked.body.stream ? answers(asked) : done(asked))
  })
  await newThread(page, 'Nova Thread')
  await send(page, 'E no Porto?')
  await waitForReply(page)
  await page.getByRole('button', { name: 'Voltar', exact: true }).first().click()
  await page.getByRole('button', { name: 'Adicionar tag: Nova Thread' }).click()
  await page.keyboard.type('minha')
  says('{"titulo": "Porto a pé", "descricao": "Passeios", "tags": ["porto"]}')(await naming)
  const card = page.getByLabel('Porto a pé', { exact: true })
  await card.waitFor()
  await page.keyboard.press('Tab')
  await expect.poll(() => card.getByLabel('Tag', { exact: true }).allInnerTexts()).toEqual(['texto', 'minha', 'porto'])
  api.answer = answers
  await openThread(page, 'Porto a pé')
})

test('suggestions continue while the person uses them, and keep the draft', async () => {
  await promptBox(page).fill('Um rascunho')
  await page.getByRole('button', { name: 'Insight' }).click()
  await page.getByRole('button', { name: 'Ver os preços' }).click()
  await reads('Sobre "Quanto custa cada uma?": sim.')
  // Suggestions also appear after a failed answer.
  api.answer = asked => (asked.body.stream ? asked.refuse(500, {}) : answers(asked))
  await page.getByRole('button', { name: 'Ver os preços' }).click()
  await reads('Tentar novamente')
  api.answer = answers
  await page.getByRole('button', { name: 'Ver os preços' }).waitFor()
  await expect.poll(() => promptBox(page).inputValue()).toBe('Um rascunho')
  await send(page, 'Agora eu')
  await reads('Sobre "Agora eu": sim.')
  await waitForReply(page)
  await page.waitForTimeout(700)
  expect(await page.getByRole('button', { name: 'Ver os preços' }).count()).toBe(0)
})

test('an instruction applies only to its own thread', async () => {
  await page.getByRole('button', { name: 'Mais ações' }).click()
  await page.getByRole('button', { name: 'Contexto' }).click()
  const instruction = page.getByLabel('Instrução para esta thread')
  await instruction.fill('Só em rimas')
  // The dialog stays open after a press that begins outside it, and after repeated Escape.
  const { x, y } = (await instruction.boundingBox())!
  await page.mouse.move(5, 5)
  await page.mouse.down()
  await page.mouse.move(x + 5, y + 5)
  await page.mouse.up()
  const question = page.getByRole('dialog', { name: 'Descartar o que você escreveu?' })
  for (let time = 0; time < 4; time++) {
    await page.keyboard.press('Escape')
    await question.getByRole('button', { name: 'Cancelar' }).click()
  }
  expect(await instruction.inputValue()).toBe('Só em rimas')
  await page.getByRole('button', { name: 'Salvar instrução' }).click()
  await send(page, 'E o tempo?')
  await reads('Sobre "E o tempo?": sim.')
  await waitForReply(page)
  const sentMessages = () => JSON.stringify(api.requests.findLast(one => one.body.stream)?.body.messages)
  expect(sentMessages()).toContain('Só em rimas')
  await newThread(page, 'Outra')
  await send(page, 'Oi')
  await reads('Sobre "Oi": sim.')
  await waitForReply(page)
  expect(sentMessages()).not.toContain('Só em rimas')
})

test('Vault threads are named and summed up by the person’s own server alone', async () => {
  await useOwnServer(page, own)
  const before = api.requests.length
  await newThread(page, 'Nova Thread', 'Modo Cofre')
  await send(page, 'O que ver em Lisboa?')
  await expect.poll(title).toBe('Viagem a Lisboa')
  // The person's own server does one job at a time: first the answer, and then the name.
  expect(own.requests.map(one => !!one.body.stream)).toEqual([true, false])

  await newThread(page, 'Outra viagem', 'Modo Cofre')
  await page.getByRole('button', { name: 'Mais ações' }).click()
  await page.getByRole('button', { name: 'Importar conhecimento' }).click()
  const source = page.getByRole('listitem').filter({ hasText: 'Viagem a Lisboa' })
  await source.getByRole('button', { name: 'Importar' }).click()
  await reads('Conhecimento importado: "Viagem a Lisboa"')
  expect(own.requests.at(-1)?.question).toContain('Usuário: O que ver em Lisboa?')
  expect(api.requests).toHaveLength(before)
})

test('an answer isn’t told by the summary what hidden messages or the answer before it said', async () => {
  const ask = async (question: string) => {
    await send(page, question)
    await reads(`Sobre "${question}": sim.`)
    await waitForReply(page)
  }
  const hasSummary = () =>
    JSON.stringify(api.requests.findLast(one => one.body.stream)!.body.messages).includes(
      'Resumo automático da conversa',
    )
  const untilSummedUp = () => expect.poll(() => isStored(page, /"title":"Jantar".*"autoResumo":/)).toBe(true)
  const askAgain = async () => {
    const before = api.requests.length
    await page.getByTitle('Nova resposta').last().click()
    await expect.poll(() => api.requests.length).toBeGreaterThan(before)
    await waitForReply(page)
  }
  await newThread(page, 'Jantar')
  for (const question of ['Entrada?', 'Prato?', 'Vinho?', 'Sobremesa?']) await ask(question)
  await untilSummedUp()
  const before = api.requests.length
  for (const _ of [1, 2]) await askAgain()
  expect(hasSummary()).toBe(false)
  // The summary waits for the next prompt's answer. On the person's own server, another new answer would have to wait for it.
  expect(api.requests).toHaveLength(before + 2)
  await ask('Café?')
  await untilSummedUp()
  await ask('Chá?')
  expect(hasSummary()).toBe(true)
  await page.locator('#promptsContent').getByRole('button', { name: 'Voltar' }).first().click()
  await conversation(page).getByTitle('Clique para restaurar esta mensagem').first().click()
  await askAgain()
  expect(hasSummary()).toBe(false)
})
