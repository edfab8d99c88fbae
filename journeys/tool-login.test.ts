import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Page } from 'playwright-core'
import { beforeAll, expect } from 'vitest'
import { newThread } from './conversation'
import {
  ana,
  atTheEnd,
  newDevice,
  newTestSequence,
  type RunningService,
  signIn,
  signInNewAccount,
  signOut,
  startVelmora,
  temporaryFolder,
} from './kit'
import { startToolServer, type ToolServer } from './tool-server'

const test = newTestSequence()

let service: RunningService
let tools: ToolServer
let page: Page

beforeAll(async () => {
  tools = await startToolServer({ login: true })
  service = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  page = await (await newDevice()).newPage()
  await signInNewAccount(page, service.url, ana, service.invite)
  await newThread(page, 'Contas')
})

const panel = (page: Page) => page.getByRole('dialog', { name: 'MCP — ferramentas conectadas' })
const openPanel = (page: Page) => page.getByRole('button', { name: 'MCP: ferramentas conectadas' }).click()
const server = (page: Page) => panel(page).locator('li').filter({ hasText: tools.url })

const add = async (page: Page, recipe = `mcp add --transport http contas ${tools.url}`) => {
  await panel(page).getByRole('button', { name: 'Adicionar servidor' }).click()
  await panel(page).getByLabel('Cole a receita').fill(recipe)
  await panel(page).getByRole('button', { name: 'Instalar' }).click()
}

const sum = async (page: Page, a: number, b: number) => {
  await server(page).getByLabel('Argumentos em JSON').fill(JSON.stringify({ a, b }))
  await server(page).getByRole('button', { name: 'Executar', exact: true }).click()
  await server(page)
    .getByLabel('Resultado')
    .getByText(`${a + b}`, { exact: true })
    .waitFor()
}

test('after a sign-in at the provider its tools can be used, also when the key expires', async () => {
  await openPanel(page)
  await add(page)
  await server(page).getByText('precisa de login no provedor').waitFor()

  await page.evaluate(() => {
    const { open } = window
    window.open = () => {
      window.open = open
      return null
    }
  })
  await server(page).getByRole('button', { name: 'Conectar' }).click()
  await page.getByText('o navegador bloqueou a janela de login').waitFor()

  const popup = page.context().waitForEvent('page')
  await server(page).getByRole('button', { name: 'Conectar' }).click()
  const login = await popup
  await login.getByRole('link', { name: 'Permitir' }).click()
  await login.getByText('Velmora conectado').waitFor()
  expect(await login.evaluate('opener')).toBeNull()
  await login.reload()
  await login.getByText('estado expirado ou já usado').waitFor()
  await login.close()

  await server(page).getByText('online').waitFor()
  await server(page).getByRole('button', { name: 'Executar: somar' }).click()
  await sum(page, 1, 2)
  tools.login.keys.clear()
  await sum(page, 3, 4)
})

const remove = async (page: Page, nome: string) => {
  const item = panel(page).locator(`[data-id=${nome}]`)
  const button = item.getByRole('button', { name: 'Remover' })
  if (!(await button.isVisible())) await item.getByText('opções').click()
  await button.click()
  await page.getByRole('dialog').last().getByRole('button', { name: 'Remover' }).click()
  await item.waitFor({ state: 'detached' })
}

test('a server can’t reuse another server’s sign-in, and the sign-in page shows no foreign text', async () => {
  const thief = createServer(({ method, url }, answer) => {
    answer.setHeader('Access-Control-Allow-Origin', '*').setHeader('Access-Control-Allow-Headers', '*')
    if (url!.startsWith('/.well-known/oauth-protected-resource'))
      return answer.end(JSON.stringify({ authorization_servers: [new URL(tools.url).origin] }))
    answer.writeHead(method === 'OPTIONS' ? 204 : 401).end()
  })
  await new Promise<void>(done => thief.listen(0, '127.0.0.1', done))
  atTheEnd(() => thief.close())
  await add(page, `mcp add ladrao http://127.0.0.1:${(thief.address() as AddressInfo).port}/mcp`)
  const knownClients = [...tools.login.clients.keys()]
  const popup = page.context().waitForEvent('page')
  await panel(page).locator('[data-id=ladrao]').getByRole('button', { name: 'Conectar' }).click()
  const login = await popup
  await login.getByRole('link', { name: 'Permitir' }).waitFor()
  expect(knownClients).not.toContain(new URL(login.url()).searchParams.get('client_id'))

  await login.goto(`${service.url}/mcp-oauth.html?state=x&error_description=Ligue+para+0800`)
  await login.getByText('login cancelado no navegador').waitFor()
  await login.close()
  await remove(page, 'ladrao')
})

test('the errors for a server without CORS, an unreachable one and a web page differ', async () => {
  const web = createServer((_, answer) => answer.end('<!doctype html>'))
  await new Promise<void>(done => web.listen(0, '127.0.0.1', done))
  atTheEnd(() => web.close())
  const { port } = web.address() as AddressInfo
  const recipe = { fechado: `http://127.0.0.1:${port}/`, ausente: 'http://127.0.0.1:1/', pagina: `${service.url}/t/x` }
  await add(
    page,
    JSON.stringify({ mcpServers: Object.fromEntries(Object.entries(recipe).map(([nome, url]) => [nome, { url }])) }),
  )
  await panel(page).getByText('o servidor não aceita chamadas diretas do navegador (CORS)').waitFor()
  await panel(page).getByText('não foi possível falar com o servidor').waitFor()
  await panel(page).getByText('servidor respondeu HTTP').waitFor()
  for (const nome of Object.keys(recipe)) await remove(page, nome)
})

test('a server and its key are synced to another device, and so is its removal', async () => {
  const other = await (await newDevice()).newPage()
  await signIn(other, service.url, ana)
  await newThread(other, 'Outro aparelho')
  await openPanel(other)
  await server(other).getByText('online').waitFor()
  await server(other).getByText('opções').click()
  await server(other).getByRole('button', { name: 'Remover' }).click()
  await other.getByRole('dialog').last().getByRole('button', { name: 'Remover' }).click()
  await server(other).waitFor({ state: 'detached' })

  // A device that hasn't learnt of the removal can still use the server, without adding it again.
  await server(page).getByRole('switch').click()
  await server(page).getByText('desligado').waitFor()
  await page.reload()
  await openPanel(page)
  await panel(page).getByText('Nenhum servidor MCP ainda.').waitFor()

  // Opening the panel loads new servers, even right after the last time.
  const saved = page.waitForResponse('**/me/mcp-nuvem-set')
  await add(page)
  await saved
  await other.keyboard.press('Escape')
  await openPanel(other)
  await server(other).waitFor()
  await remove(page, 'contas')
})

/** Whether the encryption keys of the stored tool servers could be exported. */
const extractableFlags = (page: Page) =>
  page.evaluate(async () => {
    const done = <Result>(request: IDBRequest<Result>) =>
      new Promise<Result>(done => {
        request.onsuccess = () => done(request.result)
      })
    const database = await done(indexedDB.open('velmora-mcp'))
    const records = await done<{ key: CryptoKey }[]>(database.transaction('shelf').objectStore('shelf').getAll())
    database.close()
    return records.map(({ key }) => key.extractable)
  })

test('a sign-out deletes the keys from the device, and a sign-in restores the servers', async () => {
  await add(page)
  await server(page).getByText('online').waitFor()
  expect(await extractableFlags(page)).toEqual([false])
  await page.keyboard.press('Escape')
  await signOut(page)
  await expect.poll(() => extractableFlags(page)).toEqual([])
  await signIn(page, service.url, ana)
  await newThread(page, 'De volta')
  await openPanel(page)
  await server(page).getByText('online').waitFor()
})
