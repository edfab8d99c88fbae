import type { Page } from 'playwright-core'
import { beforeAll, expect } from 'vitest'
import { goToGrid, newThread, openThread, send, waitForReply } from './conversation'
import { ana, newDevice, newTestSequence, signInNewAccount, startVelmora, temporaryFolder } from './kit'
import { type ScriptedApi, says, startScriptedApi } from './scripted-api'
import { startToolServer, type ToolServer } from './tool-server'

const test = newTestSequence()

let api: ScriptedApi
let tools: ToolServer
let page: Page

/** A line that is long enough to be drawn in several parts. */
const LONG = 'х'.repeat(50_000)
const STRANGE = `procurar "tudo" <img src=x onerror=alert(1)>`

beforeAll(async () => {
  api = await startScriptedApi()
  api.answer = says('Pronto.')
  tools = await startToolServer()
  tools.tools[STRANGE] = {
    description: 'Procura notas.',
    properties: { texto: { type: 'string' } },
    run: ({ texto }) => [{ type: 'text', text: `Nota sobre ${texto}: a senha é girassol. ${LONG}` }],
  }
  tools.tools.esperar = { description: 'Não acaba.', run: () => new Promise(() => {}) }
  const service = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_PRIMEIRA: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a'] }),
  })
  page = await (await newDevice()).newPage()
  await signInNewAccount(page, service.url, ana, service.invite)
})

const panel = () => page.getByRole('dialog', { name: 'MCP — ferramentas conectadas' })
const openPanel = () => page.getByRole('button', { name: 'MCP: ferramentas conectadas' }).click()

/** All messages of the latest request. */
const sentMessages = () => api.requests.filter(({ body }) => body.stream).at(-1)!.body.messages

test('a server is added from a pasted recipe, and a tool’s result is sent with one message of its thread', async () => {
  await newThread(page, 'Outra conversa')
  await newThread(page, 'Com ferramentas')
  await openPanel()
  await panel().getByText('Nenhum servidor MCP ainda.').waitFor()
  await panel().getByText('Documentação atualizada de libs').waitFor()

  await panel().getByRole('button', { name: 'Adicionar servidor' }).click()
  const recipe = panel().getByLabel('Cole a receita')
  await recipe.fill('{"mcpServers": {"notas": {}}}')
  await panel().getByRole('button', { name: 'Instalar' }).click()
  await panel().getByText('"notas": cada servidor precisa de').waitFor()
  const token = panel().getByLabel('Bearer token')
  await recipe.fill('{"a": {"url": "https://a.invalid"}, "b": {"url": "https://b.invalid"}}')
  await token.fill('de a')
  await panel().getByRole('button', { name: 'Instalar' }).click()
  await panel().getByText('um token é de um só servidor').waitFor()
  await token.fill('')
  const program = { command: 'npx', args: ['-y', 'mcp-remote', tools.url] }
  await recipe.fill(JSON.stringify({ mcpServers: { "D'Ávila \\ notas": program } }))
  await panel().getByRole('button', { name: 'Instalar' }).click()

  const server = panel().locator('li').filter({ hasText: "D'Ávila \\ notas" })
  await server.getByText('opções · 3 tools').click()
  await server.getByRole('button', { name: `Executar: ${STRANGE}` }).click()
  await server.getByLabel('Argumentos em JSON').fill('{texto}')
  await server.getByRole('button', { name: 'Executar', exact: true }).click()
  await server.getByText('Argumentos precisam ser JSON válido.').waitFor()
  await server.getByLabel('Argumentos em JSON').fill('{"texto": "jardim"}')
  await server.getByRole('button', { name: 'Executar', exact: true }).click()
  await server.getByText('Nota sobre jardim').waitFor()
  const copied = await server.getByLabel('Resultado').evaluate(result => {
    getSelection()!.selectAllChildren(result)
    return `${getSelection()}`
  })
  expect(copied).toBe(`Nota sobre jardim: a senha é girassol. ${LONG}`)
  await server.getByRole('button', { name: 'Usar resultado no chat' }).click()

  const attached = page.getByText('Resultado de ferramenta MCP anexado à próxima mensagem')
  await attached.waitFor()
  await page.getByText('só os primeiros 20.000 caracteres').waitFor()
  await openThread(page, 'Outra conversa')
  await send(page, 'Qual é a senha?')
  await waitForReply(page)
  expect(JSON.stringify(sentMessages())).not.toContain('girassol')

  await openThread(page, 'Com ferramentas')
  await attached.waitFor()
  expect(await page.getByRole('button', { name: 'Enviar', exact: true }).isEnabled()).toBe(false)
  await send(page, 'E agora?')
  await waitForReply(page)
  await attached.waitFor({ state: 'hidden' })
  const carrying = sentMessages().filter(({ content }) => String(content).includes('girassol'))
  expect(carrying).toEqual([
    { role: 'user', content: expect.stringMatching(/^RESULTADO DA FERRAMENTA MCP .*E agora\?$/s) },
  ])
  expect(String(carrying[0].content).length).toBeLessThan(21_000)
  expect(
    sentMessages().some(
      ({ role, content }) => role === 'system' && String(content).includes("- D'Ávila \\ notas.somar"),
    ),
  ).toBe(true)

  await send(page, 'E depois?')
  await waitForReply(page)
  expect(JSON.stringify(sentMessages())).not.toContain('girassol')
})

test('an endless call can be stopped, and a server can be switched off and on and removed', async () => {
  await openPanel()
  const server = panel().locator('li').filter({ hasText: "D'Ávila \\ notas" })
  await server.getByRole('button', { name: 'Executar: esperar' }).click()
  await server.getByRole('button', { name: 'Executar', exact: true }).click()
  await server.getByText('Executando esperar…').waitFor()
  await server.getByRole('button', { name: 'Parar' }).click()
  await server.getByText('Executando esperar…').waitFor({ state: 'hidden' })
  await server.getByRole('switch').click()
  await server.getByText('desligado').waitFor()
  await server.getByRole('switch').click()
  await server.getByText('online').waitFor()
  await server.getByRole('button', { name: 'Executar: somar' }).click()
  await server.getByRole('button', { name: 'Preencher com o exemplo' }).click()
  await server.getByRole('button', { name: 'Executar', exact: true }).click()
  await server.getByLabel('Resultado').getByText('2', { exact: true }).waitFor()

  await server.getByRole('button', { name: 'Remover' }).click()
  await page.getByRole('dialog').last().getByRole('button', { name: 'Remover' }).click()
  await panel().getByText('Nenhum servidor MCP ainda.').waitFor()
})

test('a recommended service is added with one click, its card offers the next step, and a result can start a thread', async () => {
  await page.route('https://mcp.context7.com/mcp', async route => {
    await route.fulfill({ response: await route.fetch({ url: tools.url }) })
  })
  await page.route(/mcp\.(linear\.app|slack\.com)/, route =>
    route.fulfill({ status: 401, headers: { 'access-control-allow-origin': '*' } }),
  )
  const card = (name: string) => panel().locator('.mcp-catalogue li').filter({ hasText: name })
  await panel().getByText('Recomendados pelo Velmora').click()
  await card('Context7').getByRole('button', { name: 'Adicionar' }).click()
  await page.getByText('"Context7" instalado. Pronto para usar.').waitFor()
  await card('Context7').getByText('na lista').waitFor()
  await card('Linear').getByRole('button', { name: 'Adicionar' }).click()
  await page.getByText('Use "opções → Conectar" para fazer o login no provedor.').waitFor()
  await card('Linear').getByRole('button', { name: 'Conectar' }).waitFor()
  await card('Slack').getByRole('button', { name: 'Adicionar' }).click()
  await card('Slack').getByRole('button', { name: 'Colar chave' }).click()
  await page.getByLabel('Cole o Bearer token do servidor "Slack":').last().fill('xoxp-1')
  await page.unroute(/mcp\.(linear\.app|slack\.com)/)
  await page.route('https://mcp.slack.com/mcp', async route => {
    expect(route.request().headers().authorization).toBe('Bearer xoxp-1')
    await route.fulfill({ response: await route.fetch({ url: tools.url }) })
  })
  await page.getByRole('button', { name: 'Salvar' }).click()
  await card('Slack').getByText('na lista').waitFor()

  await page.keyboard.press('Escape')
  await goToGrid(page)
  await page.getByRole('button', { name: 'Configurações' }).click()
  await page.getByRole('tab', { name: 'MCP' }).click()
  await page.getByRole('button', { name: 'Abrir painel MCP' }).click()
  const server = panel().locator('li').filter({ hasText: 'https://mcp.slack.com' })
  await server.getByRole('button', { name: 'Executar: somar' }).click()
  await server.getByRole('button', { name: 'Executar', exact: true }).click()
  await server.getByRole('button', { name: 'Usar resultado no chat' }).click()
  await send(page, 'Quanto deu?')
  await waitForReply(page)
  expect(JSON.stringify(sentMessages())).toContain('RESULTADO DA FERRAMENTA MCP \\"somar\\" (servidor: Slack)')
})
