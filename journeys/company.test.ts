import { once } from 'node:events'
import { type AddressInfo, connect, createServer } from 'node:net'
import { expect, test } from 'vitest'
import { readSettings } from '../service/settings'
import { startService } from '../service/start'
import { dropFiles, newThread } from './conversation'
import { ana, atTheEnd, bruno, makeAccount, newDevice, signIn, signInNewAccount, signUp, temporaryFolder } from './kit'

const settings = readSettings({ VELMORA_DATA: temporaryFolder(), PORT: '0', OLLAMA_HOST: '127.0.0.1:1' })
const service = await startService(settings, 'dist/page')
atTheEnd(() => service.close())

test('a document and a tool server that an organisation’s admin shares reach a colleague', async () => {
  const invite = (role: string) => ({ active: true, role, orgId: 'acme' })
  await service.backend.live.update({ 'invites/CHEFE': invite('orgadmin'), 'invites/COLEGA': invite('member') })
  const page = await (await newDevice()).newPage()
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  await signUp(page, service.url, ana, 'CHEFE')

  for (const name of ['Admin', 'Conhecimento']) await press(name)
  for (const project of ['Rascunhos', 'Manuais']) {
    await press('Novo projeto de conhecimento')
    await page.getByLabel('Nome do novo projeto:').getByRole('textbox').fill(project)
    await press('Salvar')
    await page.getByRole('button', { name: `Apagar projeto: ${project}` }).waitFor()
  }
  // Another admin has looked at both bases.
  const other = await page.context().newPage()
  await other.goto(service.url)
  const pressThere = (name: string) => other.getByRole('button', { name, exact: true }).first().click()
  for (const name of ['Admin', 'Conhecimento', 'Editar base (documentos): Manuais']) await pressThere(name)
  await other.getByText('Nenhum documento nesta base ainda.').waitFor()
  await pressThere('Editar base (documentos): Rascunhos')
  await press('Editar base (documentos): Manuais')
  const [name, bytes] = ['piscina.md', Buffer.from('A água da piscina é aquecida somente aos sábados.')]
  await page.getByLabel('Adicionar arquivo').setInputFiles({ name, mimeType: 'text/markdown', buffer: bytes })
  await page.getByRole('button', { name: 'Editar .md: piscina.md' }).waitFor()
  await press('Apagar projeto: Rascunhos')
  await page.getByRole('dialog').getByRole('button', { name: 'Apagar' }).click()
  await page.getByRole('button', { name: 'Apagar projeto: Rascunhos' }).waitFor({ state: 'detached' })
  await pressThere('Atualizar')
  await other.getByRole('button', { name: 'Ver .md: piscina.md' }).waitFor()
  await press('Editar .md: piscina.md')
  await page.getByRole('textbox', { name: 'piscina.md' }).fill('A piscina abre **às dez**.')
  await press('Salvar')
  await page.getByRole('dialog').getByText('A piscina abre às dez.').waitFor()
  await page.getByRole('dialog').getByRole('button', { name: 'Fechar' }).last().click()
  // A newer version would take this text along, as screen readers say at once.
  const newer = { name, mimeType: 'text/markdown', buffer: Buffer.from('A piscina está fechada.') }
  await page.getByLabel('Adicionar arquivo').setInputFiles(newer)
  await page.getByRole('dialog', { description: 'esse texto se perde' }).waitFor()
  await page.keyboard.press('Escape')

  await press('MCP')
  await press('Adicionar servidor')
  const recipe = page.getByLabel('Cole a receita')
  await recipe.fill('mcp add arquivos bash')
  await press('Salvar')
  await page.getByText('o comando bash não pode ser distribuído').waitFor()
  await recipe.fill('mcp add --transport http arquivos https://arquivos.invalid/mcp')
  await press('Salvar')
  await press('Editar: arquivos')
  await page.getByLabel('Descrição curta', { exact: true }).fill('Os papéis da casa')
  await press('Salvar')
  await page.getByRole('listitem').filter({ hasText: 'Os papéis da casa' }).waitFor()

  const colleague = await (await newDevice()).newPage()
  await signUp(colleague, service.url, bruno, 'COLEGA')
  expect(await colleague.getByRole('button', { name: 'Admin', exact: true }).count()).toBe(0)
  await newThread(colleague, 'Verão')
  // The base has the document already, and only its administrator may change it.
  await dropFiles(colleague.locator('#filesContent'), [{ name, bytes }])
  await colleague.getByRole('button', { name: 'Analisar e enviar para base de conhecimento' }).click()
  await colleague.getByRole('radio', { name: /^Base do projeto/ }).check()
  await colleague.getByRole('button', { name: 'Continuar' }).click()
  await colleague.getByText('Documentos que já estavam na base, sem mudanças: 1.').waitFor()
  await colleague.getByRole('button', { name: 'Analisar agora' }).waitFor()
  await colleague.locator('.right select').selectOption({ label: 'Manuais' })
  await colleague.getByRole('button', { name: 'piscina.md' }).click()
  await colleague.getByRole('dialog').getByText('A piscina abre às dez.').waitFor()
  await colleague.getByRole('dialog').getByRole('button', { name: 'Fechar' }).last().click()
  await colleague.getByRole('button', { name: 'MCP: ferramentas conectadas' }).click()
  await colleague.getByRole('dialog').getByText('arquivos', { exact: true }).waitFor()
})

test('a company is created once, although the browser repeats a request whose connection has broken', async () => {
  let arrivals = 0
  const proxy = createServer(client => {
    const server = connect(Number(new URL(service.url).port), '127.0.0.1')
    let isBreaking = false
    client.on('data', data => {
      if (data.includes('POST /admin/org-create')) isBreaking = ++arrivals === 1
      server.write(data)
    })
    server.on('data', data => (isBreaking ? client.resetAndDestroy() : client.write(data)))
    for (const [socket, opposite] of [
      [client, server],
      [server, client],
    ]) {
      socket.on('error', () => {})
      socket.on('close', () => opposite.destroy())
    }
  }).listen(0, '127.0.0.1')
  atTheEnd(() => proxy.close())
  await once(proxy, 'listening')

  const page = await (await newDevice()).newPage()
  const url = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`
  await signInNewAccount(page, url, { ...ana, email: 'fundadora@exemplo.com' }, service.invite!)
  await page.getByRole('button', { name: 'Admin', exact: true }).click()
  await page.getByRole('navigation').getByRole('button', { name: 'Organização' }).click()
  await page.getByLabel('Nome da empresa').fill('Aurora')
  // Browsers only repeat a request if the connection had worked before.
  await page.evaluate(() => fetch('/').then(answer => answer.text()))
  await page.getByRole('button', { name: 'Criar empresa' }).click()
  // The row may be out of sight, so a notice tells that it is there.
  await page.getByText('Empresa "Aurora" criada.').waitFor()
  await page
    .getByRole('button', { name: /^Aurora/ })
    .first()
    .waitFor()
  expect(arrivals).toBe(2)
  const { rows } = await service.backend.store.execute(`select 1 from organisations where name = 'Aurora'`)
  expect(rows).toHaveLength(1)
})

test('a double click in the console lets nobody else in, and doesn’t give back a code that it revokes', async () => {
  const { live, members, store } = service.backend
  await live.update({ 'invites/TURMA': { active: true, role: 'domestic' } })
  const people = ['Alice', 'Maria', 'Maria'].map((name, at) => ({ ...bruno, name, email: `${name}${at}@exemplo.com` }))
  const uids: string[] = []
  for (const person of people) {
    await makeAccount(service.url, person, 'TURMA')
    uids.push((await store.execute('select uid from members order by joined_at desc limit 1')).rows[0].uid)
  }
  const [boss, first, second] = uids
  await members.setRole(boss, 'superadmin', null)
  for (const uid of [first, second]) await members.setDisabled(uid, true)

  const page = await (await newDevice()).newPage()
  await signIn(page, service.url, people[0])
  const press = (name: string) => page.getByRole('navigation').getByRole('button', { name }).click()
  await page.getByRole('button', { name: 'Admin', exact: true }).click()
  for (const name of ['Plataforma', 'Usuários']) await press(name)
  await page.getByLabel('Status').selectOption('desativado')
  const enable = page.getByRole('button', { name: /^Reativar/ })
  await enable.first().dblclick({ delay: 50 })
  await expect.poll(() => members.filterDisabled([first, second])).toEqual([second])
  await expect.poll(() => enable.count()).toBe(1)

  await press('Convites')
  await page.getByLabel('Código', { exact: true }).fill('VAZOU')
  await page.getByRole('button', { name: 'Criar convite' }).click()
  const code = page.getByRole('row', { name: /^VAZOU/ })
  await code.getByRole('button', { name: 'Revogar' }).dblclick({ delay: 50 })
  await code.getByText('revogado').waitFor()
  await expect.poll(() => live.get('invites/VAZOU/active')).toBe(false)
})
