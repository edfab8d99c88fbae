import type { Page } from 'playwright-core'
import { beforeAll, expect } from 'vitest'
import { conversation, goToGrid, newThread, openThread, send, waitForReply } from './conversation'
import {
  ana,
  newDevice,
  newTestSequence,
  type RunningService,
  signInNewAccount,
  startVelmora,
  temporaryFolder,
} from './kit'
import { later, type ScriptedApi, says, startScriptedApi } from './scripted-api'

const test = newTestSequence()

let api: ScriptedApi
let service: RunningService
let page: Page
let reader: Page
let link = ''

beforeAll(async () => {
  api = await startScriptedApi()
  api.answer = asked => says(`Sobre **${asked.question}**:\n\n| a | b |\n|-|-|\n| 1 | 2 |`)(asked)
  service = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_NUVEM: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a'] }),
  })
  page = await (await newDevice()).newPage()
  reader = await (await newDevice({ locale: 'en-GB' })).newPage()
  await signInNewAccount(page, service.url, ana, service.invite)
})

const ask = async (text: string) => {
  await send(page, text)
  await conversation(page).getByText(`Sobre ${text}:`).waitFor()
  await waitForReply(page)
}
const openLinkDialog = async () => {
  await page.getByRole('button', { name: 'Mais ações' }).click()
  await page.getByRole('button', { name: 'Link público', exact: true }).click()
}
const publish = async () => {
  await openLinkDialog()
  await page.getByRole('button', { name: 'Ativar link público' }).click()
  await page.getByRole('button', { name: 'Atualizar conteúdo' }).waitFor()
  return page.locator('#pubThLink').inputValue()
}
const endLink = () => page.getByRole('button', { name: 'Encerrar link' }).click()
const closeDialog = () => page.getByRole('button', { name: 'Fechar' }).last().click()
/** Opens the link without an account, and returns the page's text. */
const publicText = async () => {
  await reader.goto(link)
  await reader.locator('#vxPubLoading').waitFor({ state: 'detached' })
  return reader.locator('#vxPubRoot').innerText()
}

test('a published thread can be read without an account, as of its last refresh, until the link is disabled', async () => {
  await newThread(page, 'Lisboa')
  await ask('o castelo')
  link = await publish()
  await closeDialog()
  await page.getByTitle('Thread com link público ativo').waitFor()
  expect(await publicText()).toMatch(/Read-only[\s\S]*o castelo/)
  expect(await reader.locator('td').allInnerTexts()).toEqual(['1', '2'])
  expect(await reader.title()).toBe('Lisboa · Velmora')

  const { answer } = api
  const answerLater = later(answer)
  api.answer = asked => {
    asked.say('Sobre ')
    void answerLater(asked)
  }
  await send(page, 'o museu')
  await conversation(page).getByText('Sobre', { exact: true }).waitFor()
  expect(await publicText()).not.toContain('o museu')
  // Half an answer is neither saved nor published.
  await page.getByRole('button', { name: 'Mais ações' }).click()
  await page.getByRole('button', { name: 'Salvar HTML', exact: true }).click()
  await page.getByText('Aguarde a resposta da IA terminar').waitFor()
  const otherWindow = await page.context().newPage()
  await otherWindow.goto(service.url)
  await goToGrid(otherWindow)
  await otherWindow.getByLabel('Lisboa', { exact: true }).hover()
  await otherWindow.getByRole('button', { name: 'Nunca baixado: Lisboa' }).click()
  await otherWindow.getByText('Aguarde a resposta da IA terminar').waitFor()
  await openThread(otherWindow, 'Lisboa')
  await conversation(otherWindow).getByText('Sobre', { exact: true }).waitFor()
  await otherWindow.getByTitle('Thread com link público ativo').click()
  await otherWindow.getByRole('button', { name: 'Atualizar conteúdo' }).click()
  await otherWindow.getByRole('alert').getByText('Aguarde a resposta da IA terminar').waitFor()
  await otherWindow.close()
  expect(await publicText()).not.toContain('o museu')
  api.answer = answer
  answerLater.now()
  await conversation(page).getByText('o museu:').waitFor()
  await waitForReply(page)
  await page.getByTitle('Thread com link público ativo').click()
  await page.getByRole('button', { name: 'Atualizar conteúdo' }).click()
  await page.getByText('Link público atualizado.').waitFor()
  expect(await publicText()).toContain('o museu')

  await page.getByRole('button', { name: 'Desativar link' }).click()
  await page.getByRole('button', { name: 'Cancelar' }).click()
  expect(await publicText()).toContain('o museu')
  await page.getByRole('button', { name: 'Desativar link' }).click()
  await endLink()
  await page.getByText('Link público desativado.').waitFor()
  expect(await publicText()).toContain('Invalid or disabled link')
  await expect.poll(() => page.getByTitle('Thread com link público ativo').count()).toBe(0)
})

test('the public link ends when the thread becomes private or is deleted, even if that happened offline', async () => {
  link = await publish()
  await closeDialog()
  await page.getByRole('button', { name: 'Sincronizada' }).first().click()
  await endLink()
  await expect.poll(publicText).toContain('Invalid or disabled link')
  await openLinkDialog()
  await page.getByText('Threads em Modo Cofre não podem ter link público:').waitFor()
  await page.getByRole('button', { name: 'OK' }).click()

  await newThread(page, 'Porto')
  await ask('a ponte')
  link = await publish()
  await closeDialog()
  await page.getByRole('button', { name: 'Voltar', exact: true }).first().click()
  await page.context().setOffline(true)
  const card = page.getByLabel('Porto', { exact: true })
  await card.hover()
  await card.getByTitle('Arquivar ou excluir').click()
  await card.getByRole('button', { name: /Excluir/ }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Excluir' }).click()
  await expect.poll(() => card.count()).toBe(0)
  expect(await publicText()).toContain('a ponte')
  await page.context().setOffline(false)
  await expect.poll(publicText).toContain('Invalid or disabled link')
})

test('a link that is published again stays valid although the request to end it had failed before', async () => {
  await newThread(page, 'Braga')
  await ask('a escadaria')
  await publish()
  await closeDialog()
  await page.route('**/public/thread-unpublish', route => route.abort())
  const tried = page.waitForRequest('**/public/thread-unpublish')
  await page.getByRole('button', { name: 'Sincronizada' }).first().click()
  await endLink()
  await tried
  await page.unroute('**/public/thread-unpublish')
  await page.getByRole('button', { name: 'Modo Cofre' }).first().press('Enter')
  // A second Enter, pressed by mistake, sends nothing private to the cloud.
  await page.waitForTimeout(350)
  await page.keyboard.press('Enter')
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Modo Cofre' }).first().click()
  await page.getByRole('button', { name: 'Enviar para a nuvem' }).click()
  link = await publish()
  await page.reload()
  await page.getByTitle('Thread com link público ativo').waitFor()
  // The request to end the old link is no longer on the device's list.
  const pendingRequests = () =>
    page.evaluate(() => Object.keys(localStorage).filter(key => key.startsWith('velmora-unpublish')))
  await expect.poll(pendingRequests).toEqual([])
  expect(await publicText()).toContain('a escadaria')
})
