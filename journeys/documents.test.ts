import { readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import {
  conversation,
  type DroppedFile,
  dropFiles,
  isStored,
  newThread,
  openThread,
  promptBox,
  send,
  useOwnServer,
  waitForFiles,
  waitForReply,
} from './conversation'
import { ana, newDevice, nextFrame, signInNewAccount, startVelmora, temporaryFolder } from './kit'
import { says, startScriptedApi } from './scripted-api'

const fixture = (name: string): DroppedFile => ({ name, bytes: readFileSync(`common/extract/fixtures/${name}`) })

const CLIP = { x: 0, y: 0, width: 300, height: 200 }

const picture = async (page: Page): Promise<DroppedFile> => ({
  name: 'tela.png',
  type: 'image/png',
  bytes: await page.screenshot({ clip: CLIP }),
})

/** EXIF data that says that a photo has to be turned by a quarter. */
const TURNED = Buffer.from('ffe100224578696600004d4d002a00000008000101120003000000010006000000000000', 'hex')

/** The number of files whose content this device stores. */
const storedFiles = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<number>(done => {
        const opening = indexedDB.open('Pendrel')
        opening.onsuccess = () => {
          const count = opening.result.transaction('files').objectStore('files').count()
          count.onsuccess = () => {
            opening.result.close()
            done(count.result)
          }
        }
      }),
  )

/** Keeps the page from storing files until the returned function is called. */
const holdFiles = async (page: Page) => {
  const held = await page.evaluateHandle(async () => {
    const database = await new Promise<IDBDatabase>(done => {
      const opening = indexedDB.open('Pendrel')
      opening.onsuccess = () => done(opening.result)
    })
    const files = database.transaction('files', 'readwrite').objectStore('files')
    let isHeld = true
    const goOn = () => {
      if (isHeld) files.count().onsuccess = goOn
    }
    goOn()
    return () => {
      isHeld = false
      database.close()
    }
  })
  return () => held.evaluate(release => release())
}

test('dropped files are read and sent with prompts, also after a reload', async () => {
  const api = await startScriptedApi()
  api.answer = says('Li tudo.')
  const service = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_NUVEM: JSON.stringify({
      baseUrl: `${api.url}/v1`,
      apiKey: 'k',
      models: ['modelo-a'],
      vision: true,
      visionModel: 'modelo-que-vê',
    }),
  })
  // The browser speaks English, but Ana and the model speak Portuguese: for them, 1.234 is more than a thousand.
  const page = await (await newDevice({ locale: 'en-US' })).newPage()
  await page.goto(service.url)
  // The first start on a device clears its storage.
  await page.waitForFunction(() => localStorage.getItem('velmora-install'))
  await page.evaluate(() => localStorage.setItem('velmora-lang', '{"lang":"pt","country":"BR"}'))
  await signInNewAccount(page, service.url, ana, service.invite)
  await newThread(page, 'Contrato')

  // The page is reloaded before the file was read, and reads it at its next start.
  await page.route(/assets\/worker-/, () => {})
  await dropFiles(conversation(page), [fixture('vendas.xlsx')])
  const file = page.getByRole('listitem').filter({ hasText: 'vendas.xlsx' })
  await file.getByText('lendo...').waitFor()
  await expect.poll(() => storedFiles(page)).toBe(1)
  await page.unroute(/assets\/worker-/)
  await page.reload()
  await file.getByText(/^~\d+ palavras$/).waitFor()

  const strange = { name: 'foto.heic', bytes: Buffer.from([0, 0, 0, 24, ...Buffer.from('ftypheic')]) }
  // Many pictures from the web have the wrong ending, and browsers derive the type from it.
  const misnamed = { ...(await picture(page)), type: 'image/jpeg' }
  // Drawing programs often name no size, and text has to be readable.
  const poster = {
    name: 'cartaz.svg',
    type: 'image/svg+xml',
    bytes: Buffer.from('<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 16 10"/>'),
  }
  // Many models ignore that a photo from a phone has to be turned.
  const jpeg = await page.screenshot({ type: 'jpeg', clip: CLIP })
  const photo = { name: 'praia.jpg', bytes: Buffer.concat([jpeg.subarray(0, 2), TURNED, jpeg.subarray(2)]) }
  const documents = [fixture('contrato.docx'), fixture('antiga.xls')]
  await dropFiles(conversation(page), [misnamed, poster, photo, strange, ...documents])
  await waitForFiles(page, 'contrato.docx')
  // Files that can't be read show the reason.
  await page.getByRole('button', { name: /antiga\.xls \.xls antigo não suportado/ }).waitFor()
  await page.getByRole('button', { name: /foto\.heic Esta imagem não pode ser aberta/ }).waitFor()

  /** Asks a question, and returns all messages that the model got with it. */
  const ask = async (question: string) => {
    const asked = () => api.requests.find(({ body }) => body.stream && JSON.stringify(body.messages).includes(question))
    await send(page, question)
    await expect.poll(asked).toBeDefined()
    await waitForReply(page)
    return JSON.stringify(asked()!.body.messages)
  }

  // Prompts in another thread don't contain the files.
  await newThread(page, 'Outra')
  expect(await page.getByText('contrato.docx').count()).toBe(0)
  expect(await ask('Bom dia')).not.toContain('guarda-vidas')

  await openThread(page, 'Contrato')
  const sent = await ask('Quem cuida da praia?')
  for (const part of [
    'R$ 1.234,50',
    'O guarda-vidas cuida da praia',
    'data:image/png;base64,',
    'converta para .xlsx',
  ]) {
    expect(sent).toContain(part)
  }
  const widths = [...sent.matchAll(/data:image\/jpeg;base64,([^"]+)/g)].map(([, data]) => {
    const jpeg = Buffer.from(data, 'base64')
    // A JPEG names its height and width after this mark.
    return jpeg.readUInt16BE(jpeg.indexOf('ffc0', 'hex') + 7)
  })
  expect(widths).toEqual([2048, 200])
  const { model, temperature } = api.requests.findLast(({ body }) => body.stream)!.body
  expect({ model, temperature }).toEqual({ model: 'modelo-que-vê' })
  // The thread's next prompts go there, too.
  await page
    .getByTitle(/^Configurações da IA/)
    .getByText('modelo-que-vê')
    .waitFor()

  await page.reload()
  const shown = conversation(page).getByRole('img', { name: 'tela.png' })
  await expect.poll(() => shown.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(300)
  const sentAgain = await ask('E no inverno?')
  for (const part of ['O guarda-vidas cuida da praia', 'data:image/png;base64,']) expect(sentAgain).toContain(part)

  // An API may refuse pictures although it is set to take them.
  api.answer = asked =>
    JSON.stringify(asked.body.messages).includes('data:image')
      ? asked.refuse(400, { error: { message: 'This model does not support image input' } })
      : says('Vejo só o texto.')(asked)
  await dropFiles(promptBox(page), [await picture(page)])
  await ask('E esta?')
  await page.getByText(/^A API deste modelo não aceitou as imagens/).waitFor()
  await conversation(page).getByText('Vejo só o texto.').waitFor()
  // The picture isn't marked as analysed, since no model saw it.
  await dropFiles(page.locator('#filesContent'), [{ ...(await picture(page)), name: 'mapa.png' }])
  await page.getByRole('button', { name: 'Analisar com IA' }).click()
  await conversation(page).getByText('A API deste modelo não aceitou a imagem').waitFor()
  await page.locator('.files-panel').getByTitle('Guardado (não analisado)').waitFor()
  api.answer = says('Li tudo.')

  // If a window closes while it reads a file, another window reads it.
  const closing = await page.context().newPage()
  await closing.goto(service.url)
  await openThread(closing, 'Contrato')
  const isReading = new Promise<unknown>(done => void closing.route(/assets\/worker-/, done))
  await dropFiles(conversation(closing), [fixture('ficha.pdf')])
  const pdf = page.locator('.files-panel').getByRole('listitem').filter({ hasText: 'ficha.pdf' })
  await pdf.getByText('lendo...').waitFor()
  await isReading
  // Another window can only read the file once its key is stored in the thread.
  await expect.poll(() => isStored(page, '_0_ficha.pdf')).toBe(true)
  await nextFrame(closing)
  await closing.close()
  await pdf.getByText(/^~\d+ palavras$/).waitFor()

  // Undo restores a removed file with its content, while the notice is shown.
  const kept = await storedFiles(page)
  await pdf.getByRole('button', { name: 'Remover' }).click()
  await expect.poll(() => pdf.count()).toBe(0)
  await page.getByRole('button', { name: /Toque aqui para desfazer/ }).click()
  await pdf.getByRole('button', { name: 'Baixar arquivo original' }).waitFor()
  expect(await storedFiles(page)).toBe(kept)
  await pdf.getByRole('button', { name: 'Remover' }).click()
  await expect.poll(() => pdf.count()).toBe(0)
  // A reload ends the notice.
  await page.reload()
  await expect.poll(() => storedFiles(page)).toBe(kept - 1)

  // Undo also restores a file that was removed before the device had stored it.
  const store = await holdFiles(page)
  await dropFiles(conversation(page), [{ name: 'nota.txt', bytes: Buffer.from('Comprar pão e leite') }])
  const note = page.locator('.files-panel').getByRole('listitem').filter({ hasText: 'nota.txt' })
  await note.getByRole('button', { name: 'Remover' }).click()
  await page.getByRole('button', { name: /Toque aqui para desfazer/ }).click()
  await store()
  await note.getByText('~4 palavras').waitFor()
  await expect.poll(() => storedFiles(page)).toBe(kept)
})

test('files of a Vault thread are read and analysed without leaving the device', async () => {
  const [cloud, own] = await Promise.all([startScriptedApi(), startScriptedApi(['llama-casa'])])
  const service = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_NUVEM: JSON.stringify({ baseUrl: `${cloud.url}/v1`, apiKey: 'k', models: ['modelo-a'], vision: true }),
  })
  const page = await (await newDevice()).newPage()
  const sent: string[] = []
  page.on('request', request => {
    if (!request.url().startsWith(own.url)) sent.push(`${request.url()} ${request.postData() ?? ''}`)
  })
  page.on('websocket', socket => socket.on('framesent', ({ payload }) => sent.push(String(payload))))
  await signInNewAccount(page, service.url, ana, service.invite)
  await useOwnServer(page, own)

  own.answer = says('Entendi o documento.')
  await newThread(page, 'Consulta', 'Modo Cofre')
  await dropFiles(promptBox(page), [await picture(page), fixture('contrato.docx')])
  await waitForFiles(page, 'contrato.docx')
  await send(page, 'Quem cuida da praia?')
  await page.getByText(/^Imagens são lidas na nuvem, e esta thread é privada/).waitFor()
  await waitForReply(page)
  expect(own.requests.find(({ body }) => body.stream)!.question).toContain('O guarda-vidas cuida da praia')

  await dropFiles(page.getByRole('button', { name: /^Arraste PDFs/ }), [fixture('vendas.xlsx'), await picture(page)])
  await page.getByRole('button', { name: 'Analisar com IA' }).click()
  await expect.poll(() => conversation(page).getByText('Entendi o documento.').count()).toBe(2)
  await waitForReply(page)
  expect(own.requests.some(({ question }) => /^Analise e memorize.*vendas\.xlsx/.test(question))).toBe(true)

  expect(sent.filter(one => /guarda-vidas|contrato\.docx|vendas\.xlsx|tela\.png|data:image/.test(one))).toEqual([])
  expect(cloud.requests).toEqual([])
})
