import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { dropFiles, newThread, openThread, rate, waitForFiles } from './conversation'
import { ana, bruno, newDevice, newGate, signInNewAccount, startVelmora, temporaryFolder } from './kit'

/** Waits until the picture in the open thread is complete, and returns its URL. */
const picture = async (page: Page) => {
  const shown = page.getByRole('img', { name: 'Imagem gerada' })
  await expect.poll(() => shown.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(960)
  return shown.getAttribute('src')
}

/** Switches the open thread to tall pictures, and returns its prompt box. */
const choosePictures = async (page: Page) => {
  await page.getByTitle(/^Configurações da IA/).click()
  await page.locator('.ai-popover').getByRole('combobox').first().selectOption('Imagem')
  await page.getByRole('button', { name: '9:16' }).click()
  return page.getByPlaceholder('Descreva a imagem que quer gerar...')
}

test.each([
  ['a computer', {}],
  ['a phone', { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true }],
])('on %s, a generated picture appears in the thread that asked for it, also after a reload', async (_, device) => {
  const service = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  const context = await newDevice(device)
  const page = await context.newPage()
  await signInNewAccount(page, service.url, ana, service.invite)
  await newThread(page, 'Capa do livro')

  const prompt = await choosePictures(page)
  const painting = newGate()
  await page.route('**/image', route => painting.opened.then(() => route.continue()))
  await prompt.fill('Um livro aberto no fim da tarde')
  await prompt.press('Enter')
  await page.getByText('Gerando imagem…').waitFor()

  // The person opens another thread meanwhile.
  await newThread(page, 'Outro assunto')
  const answered = page.waitForResponse('**/image')
  painting.open()
  await answered
  await page.getByRole('button', { name: 'Enviar', exact: true }).waitFor()
  expect(await page.getByRole('img', { name: 'Imagem gerada' }).count()).toBe(0)

  await openThread(page, 'Capa do livro')
  const address = await picture(page)
  await page.reload()
  expect(await picture(page)).toBe(address)

  // A new answer replaces the picture.
  await page.getByRole('button', { name: 'Nova resposta' }).click()
  await expect.poll(() => picture(page)).not.toBe(address)
})

test('a new picture is ordered once, also if the page is reloaded meanwhile, and can be undone and brought back', async () => {
  const service = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_PADRAO: JSON.stringify({ kind: 'image', baseUrl: 'http://127.0.0.1:1', apiKey: 'chave', models: ['a'] }),
  })
  const page = await (await newDevice()).newPage()
  await signInNewAccount(page, service.url, ana, service.invite)
  await newThread(page, 'Capa do livro')
  const prompt = await choosePictures(page)
  // After a reload, the default API is selected again.
  await page.locator('.ai-popover').getByText('velmora-demo').click()
  await prompt.fill('Um livro aberto')
  await prompt.press('Enter')
  const old = (await picture(page))!
  // From now on, the API takes its time, and the first picture's 24 hours are over.
  let orders = 0
  let status: object = { status: 'RUNNING' }
  await page.route('**/image', route => route.fulfill({ json: { task_id: `t-${++orders}`, provider: 'lenta' } }))
  await page.route('**/image-status', route => route.fulfill({ json: status }))
  await page.route(
    url => url.href === old,
    route => route.fulfill({ status: 404 }),
  )
  const again = page.getByRole('button', { name: 'Nova resposta' })
  const polled = page.waitForResponse('**/image-status')
  await again.click()
  await polled
  await page.reload()
  const lost = page.getByText('Esta imagem não pôde ser carregada.')
  await lost.waitFor()
  status = { status: 'SUCCEEDED', imageUrl: `${new URL(old).pathname}?nova` }
  await again.click()
  await picture(page)
  expect(orders).toBe(1)

  const undo = page.getByRole('button', { name: 'Desfazer' })
  await undo.click()
  await lost.waitFor()
  await undo.click()
  await lost.waitFor({ state: 'hidden' })
  await picture(page)

  // Whoever chooses another format meanwhile doesn't get the picture in the earlier one.
  status = { status: 'RUNNING' }
  const ordered = page.waitForResponse('**/image')
  await again.click()
  await ordered
  await page.getByTitle('Parar a resposta da IA').click()
  await page.getByTitle(/^Configurações da IA/).click()
  await page.getByRole('button', { name: '16:9' }).click()
  await page.keyboard.press('Escape')
  await again.click()
  await expect.poll(() => orders).toBe(3)
})

test('people learn what a picture is made from and where it isn’t shown, and can compare, save and rate it', async () => {
  const service = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  const page = await (await newDevice()).newPage()
  await signInNewAccount(page, service.url, ana, service.invite)
  await newThread(page, 'Capa do livro')
  const prompt = await choosePictures(page)
  await dropFiles(prompt, [{ name: 'capa.txt', bytes: Buffer.from('Uma capa azul') }])
  await waitForFiles(page, 'capa.txt')
  await prompt.fill('Deixe esta capa mais clara')
  await prompt.press('Enter')
  await page.getByText('os arquivos anexados não vão junto').waitFor()
  const first = await picture(page)

  // Whoever has compared several pictures can go back to the first one.
  const addresses = [first]
  while (addresses.length < 6) {
    await page.getByRole('button', { name: 'Nova resposta' }).click()
    await expect.poll(() => picture(page)).not.toBe(addresses.at(-1))
    addresses.push(await picture(page))
  }
  for (const address of addresses.reverse().slice(1)) {
    await page.getByRole('button', { name: 'Desfazer' }).click()
    await expect.poll(() => picture(page)).toBe(address)
  }

  // The picture can be saved again after its file was removed: its address works for a day only.
  const save = page.getByRole('button', { name: 'Salvar nos arquivos' })
  await save.click()
  await page.getByRole('button', { name: 'Salvar', exact: true }).click()
  await page.getByRole('button', { name: 'Salvo nos arquivos' }).waitFor()
  const file = page.locator('.files-panel').getByRole('listitem').filter({ hasText: 'imagem-gerada' })
  await file.getByRole('button', { name: 'Remover' }).click()
  await save.waitFor()

  await page.getByRole('button', { name: 'Mais ações' }).click()
  await page.getByRole('button', { name: 'Link público', exact: true }).click()
  await page.getByText('As imagens não aparecem no link.').waitFor()
  await page.keyboard.press('Escape')

  // Stars for a picture don't teach models how to write.
  await rate(page.getByRole('group', { name: 'Avaliar resposta' }).last(), 5)
  await page.getByRole('button', { name: 'Configurações', exact: true }).click()
  await page.getByRole('tab', { name: 'Perfil de respostas' }).click()
  expect(await page.getByRole('button', { name: 'Resetar perfil de respostas' }).isDisabled()).toBe(true)
})

test('in a room, a new picture takes the place of the old one for everybody', async () => {
  const service = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  const [host, other] = [await (await newDevice()).newPage(), await (await newDevice()).newPage()]
  await signInNewAccount(host, service.url, ana, service.invite)
  await signInNewAccount(other, service.url, bruno, service.invite)
  await newThread(host, 'Capa do livro')
  const prompt = await choosePictures(host)
  await host.keyboard.press('Escape')
  await host.getByRole('button', { name: 'Co-Op: colaborar nesta thread' }).click()
  await host.getByRole('button', { name: 'Iniciar nova sessão CO-OP' }).click()
  const link = host.locator('#shareInviteLinkInput')
  await expect.poll(() => link.inputValue()).toMatch(/coop=\w{8}$/)
  await other.goto(await link.inputValue())
  await host.getByRole('button', { name: 'Fechar' }).last().click()
  await prompt.fill('Um livro aberto')
  await prompt.press('Enter')
  const address = (page: Page) => page.getByRole('img', { name: 'Imagem gerada' }).getAttribute('src')
  const first = await address(other)
  await host.getByRole('button', { name: 'Nova resposta' }).click()
  await expect.poll(() => address(host)).not.toBe(first)
  await expect.poll(() => address(other)).toBe(await address(host))

  // Whoever has left the room can go on with the picture alone.
  await other.getByRole('button', { name: 'Gerenciar sessão' }).click()
  await other.getByRole('button', { name: 'Sair da sessão' }).click()
  await other.getByRole('button', { name: 'Nova resposta' }).click()
  await expect.poll(() => address(other)).not.toBe(await address(host))
})
