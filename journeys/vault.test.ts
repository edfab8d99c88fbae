import { expect, test } from 'vitest'
import { conversation, goToGrid, newThread, openThread, send, useOwnServer, waitForReply } from './conversation'
import { ana, newDevice, signInNewAccount, startVelmora, temporaryFolder } from './kit'
import { says, startScriptedApi } from './scripted-api'

test('nothing of a Vault thread reaches the service, even if the local server is down', async () => {
  const [cloud, own] = await Promise.all([startScriptedApi(), startScriptedApi(['llama-casa', 'llama-campo'])])
  const service = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_NUVEM: JSON.stringify({ baseUrl: `${cloud.url}/v1`, apiKey: 'chave', models: ['modelo-a'] }),
  })
  const page = await (await newDevice()).newPage()
  /** Everything that the page sent to the service, by HTTP and by WebSocket. */
  const requests: string[] = []
  const frames: string[] = []
  page.on('request', request => {
    if (request.url().startsWith(service.url)) requests.push(`${request.url()} ${request.postData() ?? ''}`)
  })
  page.on('websocket', socket => socket.on('framesent', ({ payload }) => frames.push(String(payload))))
  await signInNewAccount(page, service.url, ana, service.invite)
  const reads = (text: string | RegExp) => conversation(page).getByText(text).first().waitFor()

  // Without a local server, the thread says how to set one up.
  await newThread(page, 'Consulta', 'Modo Cofre')
  await send(page, 'Meu diagnóstico é segredo')
  await reads(
    'Modo Cofre precisa do servidor local. Configure o endereço em Configurações → Servidor local e ligue o Ollama.',
  )

  await useOwnServer(page, own)

  own.answer = says('Fica **entre nós**, segredo seu.')
  const before = [...requests]
  await send(page, 'Explique o meu segredo')
  await reads('entre nós')
  await waitForReply(page)
  expect(requests).toEqual(before)
  const asked = own.requests.find(one => one.body.stream)!
  expect(asked.body.model).toBe('llama-casa')
  expect(asked.headers.authorization).toBeUndefined()
  expect(asked.question).toBe('Explique o meu segredo')

  // With the local server switched off, nothing is sent, and the thread says what to do.
  await own.close()
  await send(page, 'Mais um segredo')
  await reads(/^Servidor local offline\. Não vou enviar para a nuvem porque esta thread é privada/)
  await page.getByRole('button', { name: 'Testar conexão' }).last().click()
  await page.getByText('Ainda offline. Confira o Ollama e a rede.').waitFor()
  await own.open()
  await page.getByRole('button', { name: 'Testar conexão' }).last().click()
  await page.getByText('Servidor local online! Pode reenviar sua mensagem.').waitFor()
  own.answer = says('De volta.')
  await send(page, 'Último segredo')
  await reads('De volta.')
  await waitForReply(page)

  // The preview shows the model's page, but its links lead nowhere.
  own.answer = says('```html\n<!doctype html><a href="/busca?q=segredo">Buscar</a>\n```')
  await send(page, 'Escreva uma página')
  await waitForReply(page)
  await page.getByRole('button', { name: 'Preview' }).last().click()
  await expect.poll(() => page.frames().at(-1)!.getByText('Buscar').count()).toBe(1)
  const preview = page.frames().at(-1)!
  const address = preview.url()
  await preview.getByText('Buscar').click()
  await expect.poll(() => preview.url()).not.toBe(address)

  await page.getByRole('button', { name: 'Fechar' }).click()

  // Scripts run only after the person has allowed it.
  own.answer = says("```html\n<p id=o>parado</p><script>o.textContent = 'rodou'</script>\n```")
  await send(page, 'Agora com um script')
  await waitForReply(page)
  await conversation(page).getByText('rodou').first().waitFor()
  await page.getByRole('button', { name: 'Preview' }).last().click()
  await expect.poll(() => page.frames().at(-1)!.getByText('parado').count()).toBe(1)
  await page.getByRole('button', { name: 'Executar scripts' }).click()
  await expect.poll(() => page.frames().at(-1)!.getByText('rodou').count()).toBe(1)

  await page.getByRole('button', { name: 'Fechar' }).click()

  // Choosing a local model on the start screen starts a private thread.
  await goToGrid(page)
  await page.getByText('Chat aberto', { exact: true }).waitFor()
  await page.getByTitle(/^Configurações da IA/).click()
  await page.getByRole('option', { name: 'llama-casa' }).click()
  own.answer = says('Também entre nós.')
  await send(page, 'Segredo na tela inicial')
  await reads('Também entre nós.')

  // A local model that was chosen in a synced thread answers in its private branch, also after other threads were opened.
  await newThread(page, 'Agenda')
  await page.getByTitle(/^Configurações da IA/).click()
  await page.locator('.model-list :focus').waitFor()
  await page.keyboard.type('llama-campo')
  await page.locator('.model-list :focus', { hasText: 'llama-campo' }).click()
  await page.getByRole('button', { name: 'Criar ramo privado' }).click()
  await page.locator('.thread-kind-badge', { hasText: 'Modo Cofre' }).waitFor()
  await newThread(page, 'Compras')
  await openThread(page, 'Consulta')
  await send(page, 'Quem guarda o segredo agora?')
  const model = () => own.requests.find(one => one.question === 'Quem guarda o segredo agora?')?.body.model
  await expect.poll(model).toBe('llama-campo')
  await waitForReply(page)

  // Meanwhile, another model has taken the place of this one at the local server.
  own.models = ['llama-nova']
  own.answer = asked =>
    asked.body.model === 'llama-nova'
      ? says('Agora sou eu.')(asked)
      : asked.refuse(404, { error: { message: `model '${asked.body.model}' not found` } })
  await send(page, 'E quem guarda o segredo depois?')
  await reads('Agora sou eu.')
  await waitForReply(page)

  // After a change to another server in another window, that one answers here, too.
  const next = await startScriptedApi(['llama-vizinha'])
  next.answer = says('Aqui é a vizinha.')
  const other = await page.context().newPage()
  await other.goto(service.url)
  await useOwnServer(other, next)
  await other.close()
  await send(page, 'E quem guarda o segredo por último?')
  await reads('Aqui é a vizinha.')
  await waitForReply(page)

  expect([...requests, ...frames].filter(sent => /segredo|diagnóstico|entre nós|\/chat/i.test(sent))).toEqual([])
  expect(frames).not.toEqual([])
  expect(cloud.requests).toEqual([])
})
