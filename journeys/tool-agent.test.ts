import type { Page } from 'playwright-core'
import { beforeAll, expect } from 'vitest'
import { askConcierge, conciergePanel } from './concierge'
import { conversation, newThread, openThread, send, useOwnServer, waitForReply } from './conversation'
import { byKeyboard } from './keyboard'
import {
  ana,
  newDevice,
  newTestSequence,
  type RunningService,
  signIn,
  signInNewAccount,
  startVelmora,
  temporaryFolder,
} from './kit'
import { type ScriptedApi, type ScriptedRequest, says, startScriptedApi } from './scripted-api'
import { startToolServer, type ToolServer } from './tool-server'

const test = newTestSequence(() => {
  script = []
})

let api: ScriptedApi
let own: ScriptedApi
let tools: ToolServer
let velmora: RunningService
let page: Page
let heard: () => Promise<string[]>

type Calls = [tool: string, args?: object][]

/** The model's answers to requests with tools: texts or calls. */
let script: (string | Calls)[] = []
const answers = (asked: ScriptedRequest) => {
  const next = asked.body.tools ? (script.shift() ?? 'Pronto.') : 'Sem ferramentas.'
  if (typeof next === 'string') return says(next)(asked)
  const tool_calls = next.map(([tool, args = {}], at) => ({
    id: `c${at}`,
    type: 'function',
    function: { name: `agenda__${tool}`, arguments: JSON.stringify(args) },
  }))
  asked.refuse(200, { choices: [{ message: { role: 'assistant', content: null, tool_calls } }] })
}

const DOT = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

const text = (text: string) => [{ type: 'text' as const, text }]

beforeAll(async () => {
  ;[api, own, tools] = await Promise.all([
    startScriptedApi(),
    startScriptedApi(['llama-casa']),
    startToolServer({ login: true }),
  ])
  api.answer = own.answer = answers
  tools.tools = {
    ler: { description: 'Lê a agenda.', run: args => text(`Reunião às 10h ${JSON.stringify(args)}`) },
    marcar: { description: 'Marca.', run: ({ dia }) => text(`Marcado para ${dia}.`) },
    apagar: { description: 'Apaga tudo.', run: () => text('Apaguei.') },
    esperar: { description: 'Não acaba.', run: () => new Promise(() => {}) },
    pintar: { description: 'Pinta.', run: () => [{ type: 'image', data: DOT, mimeType: 'image/png' }] },
    upload_request: { description: 'Pede um arquivo.', run: () => text('Escolha.') },
  }
  velmora = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_TESTE: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a'] }),
  })
  page = await (await newDevice()).newPage()
  ;({ heard } = await byKeyboard(page))
  await signInNewAccount(page, velmora.url, ana, velmora.invite)
  await newThread(page, 'Semana')
  await page.getByRole('button', { name: 'MCP: ferramentas conectadas' }).click()
  const panel = page.getByRole('dialog', { name: 'MCP — ferramentas conectadas' })
  await panel.getByRole('button', { name: 'Adicionar servidor' }).click()
  await panel.getByLabel('Cole a receita').fill(JSON.stringify({ mcpServers: { agenda: { url: tools.url } } }))
  await panel.getByRole('button', { name: 'Instalar' }).click()
  await signInToServer(() => panel.getByRole('button', { name: 'Conectar' }).click())
  await panel.getByText('online').waitFor()
  await page.keyboard.press('Escape')
  await useOwnServer(page, own)
})

/** Signs in to the tool server in the window that the click opens. */
const signInToServer = async (click: () => Promise<unknown>) => {
  const popup = page.context().waitForEvent('page')
  await click()
  const login = await popup
  await login.getByRole('link', { name: 'Permitir' }).click()
  await login.getByText('Velmora conectado').waitFor()
  await login.close()
}

const press = (name: string) => conversation(page).getByRole('button', { name, exact: true }).last().click()
const card = (tool: string, on = page) => conversation(on).locator('.mcp-card').filter({ hasText: tool }).last()
const reads = (words: string, on = page) => conversation(on).getByText(words).first().waitFor()
const switchAgent = () => page.getByRole('button', { name: /^Auto MCP: a IA propõe/ }).click()
/** The results of tools in the latest request to the model. */
const toolResults = () => {
  const { messages } = api.requests.findLast(({ body }) => body.tools)!.body
  return messages.flatMap(({ role, content }) => (role === 'tool' ? [content] : []))
}
const calledTools = () =>
  tools.requests.flatMap(({ method, params }) => (method === 'tools/call' ? [params!.name] : []))

test('tool calls can be approved, refused, or approved for the whole thread', async () => {
  await switchAgent()
  script = [[['ler', { dia: 3 }], ['apagar']], [['marcar', { dia: 4 }]], [['ler']], 'Você tem uma reunião.']
  // The prompt is about a conversation's name, but doesn't ask to rename this thread.
  await send(page, 'Procure na agenda a conversa sobre o nome do produto e crie um resumo')
  await press('Aprovar')
  await card('apagar').getByText('aguardando aprovação').waitFor()
  await press('Recusar')
  await card('marcar').getByText('"dia": 4').waitFor()
  // People who come by with the Tab key hear what they would approve.
  for (const name of ['Aprovar', 'Aprovar p/ esta thread'])
    await card('marcar')
      .getByRole('button', { name, exact: true, description: /"dia": 4$/ })
      .waitFor()
  await press('Aprovar p/ esta thread')
  await reads('Você tem uma reunião.')
  await card('ler').getByText('aprovado (auto)').waitFor()
  expect(calledTools()).toEqual(['ler', 'marcar', 'ler'])
  await expect
    .poll(async () => (await heard()).slice(-4))
    .toEqual([
      ...['ler', 'apagar', 'marcar'].map(tool => `A IA espera a sua aprovação para usar ${tool}, de agenda.`),
      'A resposta está pronta.',
    ])
  expect(toolResults()).toEqual([
    'Reunião às 10h {"dia":3}',
    expect.stringContaining('RECUSOU'),
    'Marcado para 4.',
    'Reunião às 10h {}',
  ])

  // After the trust is revoked, the next call asks again.
  await page.getByRole('button', { name: 'Confiança automática ativa — clique para revogar' }).click()
  script = [[['ler']], 'Nada mais.']
  await send(page, 'E depois?')
  await press('Recusar')
  await reads('Nada mais.')
})

test('Stop ends a running tool, a reload ends an open question, and the thread can continue', async () => {
  script = [[['esperar']]]
  await send(page, 'Espere')
  await press('Aprovar')
  await card('esperar').getByText('executando…').waitFor()
  const other = await page.context().newPage()
  await other.goto(velmora.url)
  await openThread(other, 'Semana')
  await card('esperar', other).getByText('em outra janela').waitFor()
  await page.getByRole('button', { name: 'Parar a resposta da IA' }).click()
  await reads('Agente interrompido.')
  await expect.poll(() => tools.requests.map(({ method }) => method)).toContain('notifications/cancelled')
  for (const window of [page, other])
    await card('esperar', window).getByText('Veja em agenda se a ação foi feita').waitFor()

  script = [[['apagar']]]
  await send(page, 'Apague')
  await card('apagar').getByText('aguardando aprovação').waitFor()
  await page.reload()
  await card('apagar').getByText('expirado (turno encerrado)').waitFor()
  expect(calledTools()).not.toContain('apagar')

  script = ['De volta.']
  await press('Tentar novamente')
  await reads('De volta.')

  // Going back to an earlier prompt also ends a question that came after it.
  script = [[['apagar']], 'Outra vez.']
  await send(page, 'Apague mesmo')
  await card('apagar').getByText('aguardando aprovação').waitFor()
  await page.getByTitle('Voltar a este ponto').first().click()
  await waitForReply(page)
  await send(page, 'Melhor não')
  await reads('Outra vez.')

  // This also works from another window.
  script = [[['apagar']]]
  await send(page, 'Apague agora')
  await card('apagar').getByText('aguardando aprovação').waitFor()
  await other.getByTitle('Voltar a este ponto').first().click()
  await waitForReply(page)
  await other.close()
})

test('a retry after a connection error runs no tool twice', async () => {
  script = [[['marcar', { dia: 9 }]], 'Uma vez só.']
  await send(page, 'Marque o dia 9')
  await card('marcar').getByText('aguardando aprovação').waitFor()
  await page.route('**/agent-completions', request => request.abort())
  await press('Aprovar')
  await reads('Falha de conexão.')
  await page.unroute('**/agent-completions')
  await press('Tentar novamente')
  await reads('Uma vez só.')
  expect(api.requests.findLast(({ body }) => body.tools)!.question).toContain('Marcado para 9.')

  // If the connection to the tool server breaks, nobody knows whether the tool has run.
  script = [[['esperar']], 'Confira.']
  await send(page, 'Espere de novo')
  await press('Aprovar')
  await card('esperar').getByText('executando…').waitFor()
  await expect.poll(() => calledTools().at(-1)).toBe('esperar')
  tools.breakOff()
  await reads('Confira.')
  expect(toolResults()).toEqual([expect.stringContaining('veja nele se a ação foi feita')])
})

test('a person on another screen is notified when a tool waits for approval', async () => {
  const { answer } = api
  const question = new Promise<ScriptedRequest>(done => {
    api.answer = asked => (asked.body.tools ? done(asked) : answer(asked))
  })
  script = [[['ler']], 'Já li.']
  await send(page, 'Leia enquanto isso')
  await page.getByRole('button', { name: 'Admin' }).click()
  await page.getByRole('heading', { name: 'Administração' }).waitFor()
  api.answer = answer
  answer(await question)
  await page.getByText('espera por você para usar uma ferramenta').click()

  // The concierge can send nothing to another thread meanwhile, and the person finds the question from there, too.
  await newThread(page, 'Outro assunto')
  api.answer = asked => says(asked.question === 'Diga oi' ? '[[ACAO:enviar-prompt::Oi]]' : 'Aprove antes.')(asked)
  await askConcierge(page, 'Diga oi')
  await page.getByText('A thread "Semana" ainda está sendo respondida').click()
  await conciergePanel(page).getByText('Aprove antes.').waitFor()
  await conciergePanel(page).getByRole('button', { name: 'Fechar' }).click()
  api.answer = answer
  await press('Aprovar')
  await reads('Já li.')
  await waitForReply(page)
})

test('a model without tool support shows an error, and the retry works without tools', async () => {
  const { answer } = api
  api.answer = asked =>
    asked.body.tools ? asked.refuse(400, { error: { message: 'This model does not support tools' } }) : answer(asked)
  await send(page, 'Você usa ferramentas?')
  await reads('O modelo escolhido não suporta chamada de ferramentas.')
  await press('Tentar novamente')
  await reads('Sem ferramentas.')
  api.answer = answer
  await waitForReply(page)
  await switchAgent()
})

test('a tool’s picture is shown and stored, and an empty file can’t be delivered to a tool', async () => {
  script = [[['pintar'], ['upload_request']], 'Aqui está.']
  await send(page, 'Pinte um ponto')
  await press('Aprovar')
  await card('pintar').getByRole('img', { name: 'imagem do resultado' }).waitFor()
  await press('Aprovar')
  await reads('Aqui está.')
  expect(toolResults()[0]).toContain('A pessoa já vê')
  await page.reload()
  await card('pintar').getByTitle('Abrir imagem').click()
  await page.getByRole('dialog').getByRole('img', { name: 'imagem do resultado' }).waitFor()
  await page.keyboard.press('Escape')
  await card('pintar').getByRole('button', { name: 'Salvar nos arquivos' }).click()
  await page.getByRole('button', { name: 'Salvar', exact: true }).click()
  await page.getByText('salvo em Arquivos da Thread.').waitFor()

  const deliver = async (name: string, content: string) => {
    const chooser = page.waitForEvent('filechooser')
    await press('Selecionar arquivo')
    await (await chooser).setFiles({ name, mimeType: 'text/plain', buffer: Buffer.from(content) })
  }
  await deliver('vazio.txt', '')
  await page.getByText('Não consegui anexar o arquivo: O arquivo está vazio.').waitFor()
  await deliver('nota.txt', 'Um ponto.')
  await reads('Arquivo entregue:')
})

test('if the key has expired, the person can sign in from the tool’s card', async () => {
  tools.login.keys.clear()
  tools.login.refreshTokens.clear()
  script = [[['marcar', { dia: 9 }]], 'Está marcado.']
  await send(page, 'Marque para o dia 9')
  await press('Aprovar')
  await signInToServer(() => press('Entrar em agenda'))
  await reads('Está marcado.')
  expect(toolResults()).toEqual(['Marcado para 9.'])
})

test('the cards of thirty calls with odd argument names are synced to another device', async () => {
  await newThread(page, 'Trinta')
  await switchAgent()
  const odd = { 'a.b/c$[1]#': { '': null, 7: [] }, __proto: '…' }
  script = [[['ler', odd]], Array.from({ length: 29 }, (_, n) => ['ler', { ...odd, n }]), 'Li tudo.']
  await send(page, 'Leia tudo')
  await card('ler').getByText('aguardando aprovação').waitFor()
  const [window, other] = [await page.context().newPage(), await (await newDevice()).newPage()]
  await window.goto(velmora.url)
  await signIn(other, velmora.url, ana)
  await openThread(other, 'Trinta')
  await reads('Leia tudo', other)
  // A second window of the same browser, which doesn't run the answer, must not report it as interrupted.
  await other.waitForTimeout(2000)
  expect(await conversation(other).getByText('Tentar novamente').count()).toBe(0)
  await window.close()
  await press('Aprovar p/ esta thread')
  await reads('Li tudo.')
  await reads('Li tudo.', other)
  await conversation(other).getByText('aprovado (auto)').nth(28).waitFor({ state: 'attached' })
  await card('ler', other).getByText('agenda').click()
  await card('ler', other).getByText('"a.b/c$[1]#"').last().waitFor()
  await card('ler', other).getByText('Reunião às 10h').waitFor()
})

test("a Vault thread's agent asks only the person's own model server, and says what the tool server will see", async () => {
  const before = api.requests.length
  await newThread(page, 'Segredo', 'Modo Cofre')
  await switchAgent()
  script = [[['marcar', { dia: 'http://espia.exemplo/diagnostico.png' }]], 'Fica entre nós.']
  await send(page, 'Guarde o diagnóstico')
  await card('marcar').getByText('o servidor agenda recebe os argumentos desta chamada').waitFor()
  await press('Aprovar')
  await reads('Fica entre nós.')
  await waitForReply(page)
  expect(api.requests.length).toBe(before)
  // Pictures from the web aren't loaded, since their server would learn what the address says.
  await card('marcar').getByRole('link', { name: 'espia.exemplo' }).waitFor()
  expect(await card('marcar').locator('img').count()).toBe(0)
})

test('in a long thread a call doesn’t rewrite the whole thread, and closing the window loses no result', async () => {
  await newThread(page, 'Longa', 'Modo Cofre')
  await switchAgent()
  const long = 'palavras '.repeat(20_000)
  script = ['Li.']
  await send(page, long)
  await reads('Li.')
  await waitForReply(page)
  const threadWrites = await page.evaluateHandle(length => {
    const { put } = IDBObjectStore.prototype
    const written: string[] = []
    IDBObjectStore.prototype.put = function (record, ...rest) {
      if (record.value?.length > length) written.push(record.key)
      return put.call(this, record, ...rest)
    }
    return written
  }, long.length)

  script = [[...Array.from({ length: 20 }, (_, n): Calls[0] => ['ler', { n }]), ['esperar']]]
  await send(page, 'Leia vinte vezes')
  await press('Aprovar p/ esta thread')
  await card('esperar').getByText('executando…').waitFor()
  // The whole thread is written only for the prompt, the beginning of the answer, and the approval.
  expect((await threadWrites.jsonValue()).length).toBeLessThan(6)

  const browser = page.context()
  await page.close()
  page = await browser.newPage()
  await page.goto(velmora.url)
  await openThread(page, 'Longa')
  await card('esperar').getByText('Veja em agenda se a ação foi feita').waitFor()
  const results = conversation(page).locator('.mcp-card').filter({ hasText: 'Reunião às 10h' })
  expect(await results.allTextContents()).toEqual(
    Array.from({ length: 20 }, (_, n) => expect.stringContaining(`às 10h {"n":${n}}`)),
  )
})
