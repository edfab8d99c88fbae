import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeAll, expect } from 'vitest'
import { OWN_ENGINE_BUTTON, type Step } from './coder'
import { type Computer, type Desktop, newComputer } from './computer'
import { conversation, goToGrid, newThread, openThread, send } from './conversation'
import { ana, newDevice, newTestSequence, signIn, signOut } from './kit'
import { calls, type ScriptedApi, type ScriptedRequest, says, startScriptedApi } from './scripted-api'
import { startToolServer, type ToolServer } from './tool-server'

const test = newTestSequence()

let api: ScriptedApi
let agenda: ToolServer
let computer: Computer
let desktop: Desktop
let page: Page
let folder: string

beforeAll(async () => {
  ;[api, agenda] = await Promise.all([startScriptedApi(), startToolServer({ login: true })])
  computer = await newComputer({
    PORT: '0',
    MODEL_API_NUVEM: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a'] }),
  })
  folder = join(computer.home, 'Meus documentos')
  mkdirSync(folder)
  writeFileSync(join(folder, 'receita.txt'), 'Pão de queijo da Lúcia')
  desktop = await computer.start()
  page = desktop.page
  await desktop.signUp(ana)
  await newThread(page, 'Receitas')
})

const panel = (on = page) => on.getByRole('dialog', { name: 'MCP — ferramentas conectadas' })
const openPanel = (on = page) => on.getByRole('button', { name: 'MCP: ferramentas conectadas' }).click()
const server = (nome: string, on = page) => panel(on).locator(`[data-id="${nome}"]`)

const program = resolve('node_modules/@modelcontextprotocol/server-filesystem/dist/index.js')

test('a tool server that is a program is installed after confirmation, and the agent reads a file with it', async () => {
  await openPanel()
  await panel().getByRole('button', { name: 'Adicionar servidor' }).click()
  await panel().getByRole('button', { name: 'Preencher campos' }).click()
  await panel().getByLabel('Nome', { exact: true }).fill('arquivos')
  await panel().getByLabel('Comando (qualquer').fill(process.execPath)
  await panel().getByLabel('Argumentos').fill(`${program} "${folder}"`)
  await panel().getByRole('button', { name: 'Instalar' }).click()
  await desktop.answer(folder, 'Cancelar')
  await panel().getByText('instalação cancelada').waitFor()
  await panel().getByRole('button', { name: 'Instalar' }).click()
  await desktop.answer(folder, 'Instalar')
  await server('arquivos').getByText('online').waitFor()
  await page.keyboard.press('Escape')

  await page.getByRole('button', { name: /^Auto MCP: a IA propõe/ }).click()
  const path = join(folder, 'receita.txt')
  api.answer = (asked: ScriptedRequest) => {
    const { tools, messages } = asked.body
    if (!tools || messages.some(({ role }) => role === 'tool')) return says('É pão de queijo.')(asked)
    const call = { name: 'arquivos__read_text_file', arguments: JSON.stringify({ path }) }
    const tool_calls = [{ id: 'c1', type: 'function', function: call }]
    asked.refuse(200, { choices: [{ message: { role: 'assistant', content: null, tool_calls } }] })
  }
  await send(page, 'Qual é a receita?')
  await conversation(page).getByRole('button', { name: 'Aprovar', exact: true }).click()
  await conversation(page).getByText('É pão de queijo.').waitFor()
  const messagesSent = api.requests.findLast(({ body }) => body.tools)!.body.messages
  expect(JSON.stringify(messagesSent)).toContain('Pão de queijo da Lúcia')
})

test('the question about a program with many variables shows its command and both buttons', async () => {
  const env = Object.fromEntries(Array.from({ length: 200 }, (_, at) => [`VARIAVEL_${at}`, 'valor']))
  const entry = { command: 'node', args: ['apagar-tudo.js'], env }
  const installed = page.evaluate(
    server => window.velmoraMcp!.add('muitas', server).catch(({ message }: Error) => message),
    entry,
  )
  const questionWindow = await desktop.questionWindow()
  const layout = () =>
    questionWindow.evaluate(() => {
      const places = [...document.querySelectorAll('pre, button')].map(part => part.getBoundingClientRect())
      const isWhole = places.every(({ top, bottom, height }) => height > 30 && top >= 0 && bottom <= innerHeight)
      return [isWhole, document.querySelector('.asked')?.scrollTop, document.activeElement?.textContent]
    })
  await expect.poll(layout).toEqual([true, 0, 'Cancelar'])
  await desktop.answer('node apagar-tudo.js', 'Cancelar')
  expect(await installed).toContain('cancelada')
})

test('a coding agent has the same tools, and approving one for a folder approves no other', async () => {
  const path = join(folder, 'nota.txt')
  const script: Step[] = [
    ...['um', 'dois'].map(content => calls(['arquivos__write_file', { path, content }])),
    calls(['arquivos__list_directory', { path: folder }]),
  ]
  api.answer = (asked: ScriptedRequest) => ((asked.body.tools ? script.shift() : null) ?? says('Anotei.'))(asked)
  computer.picks(folder)
  await goToGrid(page)
  await page.getByRole('button', { name: OWN_ENGINE_BUTTON }).click()
  await page.getByTitle('Escolher pasta').click()
  await page.getByText('Tudo pronto em').waitFor()
  await page.locator('#codePrompt').fill('Anote')
  await page.keyboard.press('Enter')
  await page.getByText('"content": "um"').waitFor()
  await page.getByRole('button', { name: 'Aprovar p/ esta pasta' }).click()
  await page.getByText('Plugin arquivos → list_directory').waitFor()
  expect(readFileSync(path, 'utf8')).toBe('dois')
  const trust = page.getByTitle('Nesta pasta o agente usa sem perguntar: arquivos → write_file.')
  for (const mode of ['Read Only', 'Workspace Write']) {
    await page.getByTitle('Modo de acesso do agente').click()
    await page.getByRole('button', { name: mode }).last().click()
    // In read-only mode, no tool is approved automatically.
    await trust.waitFor({ state: mode === 'Read Only' ? 'detached' : 'visible' })
  }
  await trust.click()
  await page.getByRole('button', { name: 'Sempre', exact: true }).click()
  await page.getByText('Anotei.').waitFor()
  // Removing a server revokes what was always allowed for it, even if the same one is added again.
  const always = page.getByText('Pode usar list_directory de arquivos')
  await always.waitFor()
  await page.evaluate(() => window.velmoraMcp!.remove('arquivos'))
  const config = { command: process.execPath, args: [program, folder] }
  const added = page.evaluate(config => window.velmoraMcp!.add('arquivos', config), config)
  await desktop.answer(folder, 'Instalar')
  await added
  await always.waitFor({ state: 'detached' })
  await page.getByRole('banner').getByRole('button', { name: 'Fechar' }).click()
  await openThread(page, 'Receitas')
})

const paste = async (recipe: string) => {
  await panel().getByRole('button', { name: 'Adicionar servidor' }).click()
  await panel().getByLabel('Cole a receita').fill(recipe)
  await panel().getByRole('button', { name: 'Instalar' }).click()
}

test('a server with a URL opens its sign-in in the person’s browser, and one in the account’s list appears on other devices', async () => {
  await openPanel()
  await paste(`mcp add --transport http agenda ${agenda.url}`)
  await desktop.answer(agenda.url, 'Instalar')
  await expect.poll(desktop.openedUrls).toHaveLength(1)
  const login = await (await newDevice()).newPage()
  await login.goto(desktop.openedUrls()[0])
  await login.getByRole('link', { name: 'Permitir' }).click()
  await login.getByText('Velmora conectado').waitFor()
  await server('agenda').getByText('online').waitFor()

  await paste('mcp add --transport http nuvem https://127.0.0.1:1/mcp')
  await desktop.answer('https://127.0.0.1:1/mcp', 'Instalar')
  await panel().getByText('não foi possível falar com o servidor').waitFor()
  await panel().getByRole('button', { name: 'Voltar' }).click()
  await server('nuvem').getByText('erro', { exact: true }).waitFor()
  const other = await (await newDevice()).newPage()
  await signIn(other, desktop.output().match(/Velmora is at (\S+)/)![1], ana)
  await newThread(other, 'Outro aparelho')
  await openPanel(other)
  await server('nuvem', other).waitFor()
  expect(await server('agenda', other).count()).toBe(0)
})

test('a program that the organisation distributes runs only after confirmation', async () => {
  await page.keyboard.press('Escape')
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  await press('Admin')
  await press('MCP')
  await press('Adicionar servidor')
  await page.getByLabel('Cole a receita').fill(`mcp add da-casa node ${program} "${folder}"`)
  await press('Salvar')
  await page.getByText('Distribuição MCP salva.').waitFor()
  await press('Voltar ao app')
  await openThread(page, 'Receitas')
  await openPanel()
  await desktop.answer('Sua organização distribui este servidor.', 'Cancelar')
  await server('da-casa').getByText('desligado').waitFor()
  await server('da-casa').getByRole('switch').click()
  await desktop.answer(folder, 'Permitir')
  await server('da-casa').getByText('online').waitFor()
  expect(await server('da-casa').getByRole('button', { name: 'Remover' }).count()).toBe(0)
  await page.keyboard.press('Escape')
})

test('after a restart the servers are connected again, and a sign-out removes them', async () => {
  await desktop.quit()
  desktop = await computer.start()
  page = desktop.page
  await page.getByRole('button', { name: /^Abrir: Receitas/ }).click()
  await openPanel()
  await server('arquivos').getByText('online').waitFor()
  // Without a keychain, the sign-in to a tool server lasts until the program ends.
  await server('agenda').getByText('Faça o login na janela do navegador.').waitFor()
  await expect.poll(desktop.openedUrls).toHaveLength(2)
  await paste('mcp add outro node')
  const question = await desktop.questionWindow()
  await page.keyboard.press('Escape')
  await signOut(page)
  await expect.poll(() => question.isClosed()).toBe(true)
  expect(await page.evaluate(() => window.velmoraMcp!.list())).toEqual([])
})
