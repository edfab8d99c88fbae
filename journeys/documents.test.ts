import { readFileSync } from 'node:fs'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import {
  conversation,
  type Dropped,
  dropFiles,
  newThread,
  openThread,
  promptBox,
  replyEnds,
  send,
  useOwnServer,
} from './conversation'
import { ana, newDevice, signUp, startVelmora, temporaryFolder } from './kit'
import { says, startScriptedApi } from './scripted-api'

const fixture = (name: string): Dropped => ({ name, bytes: readFileSync(`common/extract/fixtures/${name}`) })

const picture = async (page: Page): Promise<Dropped> => ({
  name: 'tela.png',
  type: 'image/png',
  bytes: await page.screenshot({ clip: { x: 0, y: 0, width: 300, height: 200 } }),
})

/** Nothing in the prompt box is still being read. */
const filesRead = (page: Page) => expect.poll(() => page.getByText('lendo...').count()).toBe(0)

test('three files are dropped and asked about, and the thread still knows them after a reload', async () => {
  const api = await startScriptedApi()
  api.answer = says('Li tudo.')
  const service = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_NUVEM: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'k', models: ['modelo-a'], vision: true }),
  })
  const page = await (await newDevice()).newPage()
  await signUp(page, service.url, ana, service.invite)
  await newThread(page, 'Contrato')
  await dropFiles(conversation(page), [await picture(page), fixture('contrato.docx'), fixture('antiga.xls')])
  await filesRead(page)
  // What can't be read says so at once, beside those that can.
  await page.getByRole('button', { name: /antiga\.xls \.xls antigo não suportado/ }).waitFor()

  // Another thread's prompt goes without them.
  await newThread(page, 'Outra')
  expect(await page.getByText('contrato.docx').count()).toBe(0)
  await send(page, 'Bom dia')
  await replyEnds(page)
  await openThread(page, 'Contrato')

  const toldAbout = async (question: string) => {
    const told = () =>
      api.asked
        .map(({ body }) => (body.stream ? JSON.stringify(body.messages) : ''))
        .findLast(one => one.includes(question))
    await expect.poll(told).toBeTruthy()
    return told()!
  }
  await send(page, 'Quem cuida da praia?')
  await replyEnds(page)
  expect(await toldAbout('Bom dia')).not.toContain('guarda-vidas')
  for (const part of ['O guarda-vidas cuida da praia', 'data:image/png;base64,', 'converta para .xlsx']) {
    expect(await toldAbout('Quem cuida da praia?')).toContain(part)
  }

  await page.reload()
  const shown = conversation(page).getByRole('img', { name: 'tela.png' })
  await expect.poll(() => shown.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(300)
  await send(page, 'E no inverno?')
  await replyEnds(page)
  for (const part of ['O guarda-vidas cuida da praia', 'data:image/png;base64,']) {
    expect(await toldAbout('E no inverno?')).toContain(part)
  }
})

test('files of a Vault thread are read, asked about and analysed, and nothing of them leaves', async () => {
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
  await signUp(page, service.url, ana, service.invite)
  await useOwnServer(page, own)

  own.answer = says('Entendi o documento.')
  await newThread(page, 'Consulta', 'Modo Cofre')
  await dropFiles(promptBox(page), [await picture(page), fixture('contrato.docx')])
  await filesRead(page)
  await send(page, 'Quem cuida da praia?')
  await page.getByText(/^Imagens são lidas na nuvem, e esta thread é privada/).waitFor()
  await replyEnds(page)
  expect(own.asked.find(({ body }) => body.stream)!.question).toContain('O guarda-vidas cuida da praia')

  await dropFiles(page.getByRole('button', { name: /^Arraste PDFs/ }), [fixture('vendas.xlsx'), await picture(page)])
  await page.getByRole('button', { name: 'Analisar com IA' }).click()
  await expect.poll(() => conversation(page).getByText('Entendi o documento.').count()).toBe(2)
  await replyEnds(page)
  expect(own.asked.some(({ question }) => /^Analise e memorize.*vendas\.xlsx/.test(question))).toBe(true)

  expect(sent.filter(one => /guarda-vidas|contrato\.docx|vendas\.xlsx|tela\.png|data:image/.test(one))).toEqual([])
  expect(cloud.asked).toEqual([])
})
