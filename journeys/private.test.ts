import { expect, test, vi } from 'vitest'
import {
  conversation,
  dropFiles,
  goToGrid,
  newThread,
  promptBox,
  send,
  useOwnServer,
  waitForReply,
} from './conversation'
import { ana, bruno, newDevice, signInNewAccount, startVelmora, temporaryFolder } from './kit'
import { type ScriptedRequest, says, startScriptedApi } from './scripted-api'
import { startToolServer } from './tool-server'

vi.setConfig({ testTimeout: 240_000 })

/** Secret words: of a thread whose kind isn't chosen yet, a prompt written alone after a room, and a Vault thread's tool call. */
const SECRETS = /jabuticaba|pirilampo|quiproquó/i

test('private content reaches neither the service nor a cloud model', async () => {
  const [cloud, own, tools] = await Promise.all([
    startScriptedApi(),
    startScriptedApi(['llama-casa']),
    startToolServer(),
  ])
  const service = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_NUVEM: JSON.stringify({ baseUrl: `${cloud.url}/v1`, apiKey: 'chave', models: ['modelo-a'] }),
  })
  /** Everything that the pages sent to the service, by HTTP and WebSocket. */
  const sent: string[] = []
  const watchedPage = async () => {
    const page = await (await newDevice()).newPage()
    page.on('request', request => {
      if (!request.url().startsWith(service.url)) return
      sent.push(`${decodeURIComponent(request.url())} ${request.postDataBuffer()?.toString() ?? ''}`)
    })
    page.on('websocket', socket => socket.on('framesent', ({ payload }) => sent.push(String(payload))))
    return page
  }
  const [page, host] = [await watchedPage(), await watchedPage()]
  await page.addInitScript(() => {
    navigator.storage.persist = async () => {
      document.body.dataset.lasts = 'true'
      return true
    }
  })
  const hasAskedForPersistence = () => page.evaluate(() => !!document.body.dataset.lasts)
  await signInNewAccount(host, service.url, ana, service.invite)
  await signInNewAccount(page, service.url, bruno, service.invite)
  for (const one of [page, host]) await useOwnServer(one, own)
  const reads = (text: string | RegExp, on = page) => conversation(on).getByText(text).first().waitFor()
  const badge = (text: string, on = page) => on.locator('.thread-kind-badge', { hasText: text }).waitFor()
  const wasSent = (text: string) => expect.poll(() => sent.join('\n')).toContain(text)

  // A file, a title and a draft from before the thread's kind is chosen. They survive a reload.
  await page
    .getByRole('main')
    .getByRole('button', { name: /thread$/ })
    .first()
    .click()
  const chooser = page.getByText('Como esta thread deve funcionar?')
  await chooser.waitFor()
  await dropFiles(conversation(page), [{ name: 'jabuticaba.txt', bytes: Buffer.from('A jabuticaba fica no cofre') }])
  await page.getByRole('listitem').filter({ hasText: 'jabuticaba.txt' }).getByText('palavras').waitFor()
  await page.getByLabel('Título da thread').fill('Receita de jabuticaba')
  await page.getByLabel('Título da thread').press('Enter')
  await promptBox(page).fill('Quanta jabuticaba?')
  await page.keyboard.press('Control+k')
  await page.locator('#concInput').fill('Que threads eu tenho?')
  await page.locator('#concInput').press('Enter')
  await expect.poll(() => cloud.requests.length).toBeGreaterThan(0)
  await page.reload()
  await chooser.waitFor()
  await page.getByText('jabuticaba.txt').first().waitFor()
  await expect.poll(() => promptBox(page).inputValue()).toBe('Quanta jabuticaba?')
  // This thread is synced. If the one before were too, it would have been sent by then.
  await newThread(page, 'Agenda da praça')
  await wasSent('Agenda da praça')
  await goToGrid(page)
  await page
    .getByLabel('Receita de jabuticaba', { exact: true })
    .getByRole('button', { name: /^Abrir: / })
    .click()
  expect(await hasAskedForPersistence()).toBe(false)
  await page.getByRole('button', { name: /^Modo Cofre/ }).click()
  await expect.poll(hasAskedForPersistence).toBe(true)
  own.answer = says('Um quilo.')
  await promptBox(page).press('Enter')
  await reads('Um quilo.')
  await waitForReply(page)

  // A prompt written alone after leaving a room. Both people have a model server of their own.
  await newThread(host, 'Praça')
  cloud.answer = says('Pelo coreto.')
  await send(host, 'Por onde começamos?')
  await waitForReply(host)
  await host.getByRole('button', { name: 'Co-Op: colaborar nesta thread' }).click()
  await host.getByRole('button', { name: 'Iniciar nova sessão CO-OP' }).click()
  const code = host.getByLabel('Código da sala (compartilhe):')
  await expect.poll(() => code.inputValue()).toMatch(/^\w{8}$/)
  await page.goto(`${service.url}/?coop=${await code.inputValue()}`)
  await host.getByRole('button', { name: 'Fechar' }).last().click()
  await reads('Pelo coreto.')
  await badge('Compartilhada · sua IA local')
  await badge('Compartilhada · sua IA na nuvem', host)
  await page.getByRole('button', { name: 'Gerenciar sessão' }).click()
  await page.getByRole('button', { name: 'Sair da sessão' }).click()
  await badge('Modo Cofre')
  own.answer = says('O pirilampo fica entre nós.')
  await send(page, 'Só entre nós: pirilampo')
  await reads('O pirilampo fica entre nós.')
  await waitForReply(page)
  await page.reload()
  await page.getByRole('button', { name: 'Reentrar na sala' }).click()
  await page.getByText('Você entrou na sala').waitFor()
  /** This model reveals whether it was told the secret, in its answers and in the thread's name. */
  own.answer = asked => {
    const subject = SECRETS.test(JSON.stringify(asked.body)) ? 'o pirilampo' : 'o coreto'
    says(JSON.stringify({ titulo: `Sobre ${subject}`, descricao: '', tags: [] }))(asked)
  }
  await send(page, 'Resuma o que dissemos')
  await reads('Sobre o coreto', host)
  await waitForReply(page)
  await send(page, 'Renomeie esta conversa')
  await reads('Thread atualizada com base na conversa inteira!', host)
  await waitForReply(page)
  cloud.answer = says('Combinado.')
  await send(host, 'Então começamos')
  await reads('Combinado.')

  // A tool that was approved while the thread was still a synced one.
  await newThread(page, 'Contas')
  await page.getByRole('button', { name: 'MCP: ferramentas conectadas' }).click()
  const panel = page.getByRole('dialog', { name: 'MCP — ferramentas conectadas' })
  await panel.getByRole('button', { name: 'Adicionar servidor' }).click()
  await panel.getByLabel('Cole a receita').fill(JSON.stringify({ mcpServers: { contas: { url: tools.url } } }))
  await panel.getByRole('button', { name: 'Instalar' }).click()
  await panel.getByText('online').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: /^Auto MCP: a IA propõe/ }).click()
  const adds = (a: number | string) => (asked: ScriptedRequest) => {
    const wasCalled = asked.body.messages.at(-1)!.role === 'tool'
    if (!asked.body.tools || wasCalled) return says('Somado.')(asked)
    const call = { name: 'contas__somar', arguments: JSON.stringify({ a, b: 1 }) }
    const tool_calls = [{ id: 'c1', type: 'function', function: call }]
    asked.refuse(200, { choices: [{ message: { role: 'assistant', content: null, tool_calls } }] })
  }
  cloud.answer = adds(1)
  await send(page, 'Some um e um')
  await conversation(page).getByRole('button', { name: 'Aprovar p/ esta thread' }).click()
  await reads('Somado.')
  await waitForReply(page)
  await page.locator('.thread-kind-badge').click()
  await badge('Modo Cofre')
  own.answer = adds('quiproquó')
  await send(page, 'Some o quiproquó')
  await reads('o servidor contas recebe os argumentos desta chamada')
  await conversation(page).getByRole('button', { name: 'Recusar' }).click()
  await waitForReply(page)

  // Once this later thread has been sent, everything before it has been too.
  await newThread(page, 'Fim da história')
  await wasSent('Fim da história')
  expect(sent.filter(text => SECRETS.test(text))).toEqual([])
  expect(cloud.requests.filter(({ body }) => SECRETS.test(JSON.stringify(body)))).toEqual([])
  expect(JSON.stringify(tools.requests)).not.toMatch(SECRETS)
  for (const secret of ['jabuticaba', 'pirilampo', 'quiproquó']) {
    expect(JSON.stringify(own.requests.map(({ body }) => body))).toContain(secret)
  }
})
