import type { BrowserContext, Page } from 'playwright-core'
import { beforeAll, expect } from 'vitest'
import { conversation, goToGrid, isStored, newThread, openThread, promptBox, waitForReply } from './conversation'
import {
  ana,
  newDevice,
  newTestSequence,
  type RunningService,
  signIn,
  signInNewAccount,
  startVelmora,
  temporaryFolder,
} from './kit'
import { type ScriptedApi, says, startScriptedApi } from './scripted-api'

const test = newTestSequence()

let api: ScriptedApi
let velmora: RunningService
let device: BrowserContext
let page: Page

beforeAll(async () => {
  api = await startScriptedApi()
  velmora = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_TESTE: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a'] }),
  })
  device = await newDevice()
  page = await device.newPage()
  await signInNewAccount(page, velmora.url, ana, velmora.invite)
})

const attach = async (name: string, text: string) => {
  const choosing = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: 'Adicionar arquivo', exact: true }).click()
  await (await choosing).setFiles({ name, mimeType: 'text/plain', buffer: Buffer.from(text) })
  await page.locator('.prompt-file').getByText(name).waitFor()
}

/** Waits until the prompt box has this text and this file. */
const shows = async (text: string, file = '', where = page) => {
  await expect.poll(() => promptBox(where).inputValue()).toBe(text)
  if (file) await where.locator('.prompt-file').getByText(file).waitFor()
  else await expect.poll(() => where.locator('.prompt-file').count()).toBe(0)
}

/** Waits until the draft is stored, which happens a moment after the last key. */
const waitForStoredDraft = (text: string) =>
  expect.poll(() => page.evaluate(() => localStorage.getItem('velmora-drafts'))).toContain(text)

/** Crashes the tab and opens another one. */
const crash = async () => {
  await page.goto('chrome://crash').catch(() => {})
  page = await device.newPage()
  await page.goto(velmora.url)
}

test('a draft in a new thread is kept although the start of another window removes unused threads', async () => {
  const isThreadStored = () => isStored(page, /"bornId":\d+,"title":"Nova Thread"/)
  await page.getByRole('button', { name: 'Criar minha primeira thread' }).click()
  await expect.poll(isThreadStored).toBe(true)
  const other = await device.newPage()
  await other.addInitScript(() => {
    const { delete: remove } = IDBObjectStore.prototype
    IDBObjectStore.prototype.delete = function (key) {
      if (`${key}`.startsWith('pendrel-threads')) document.documentElement.dataset.removed = `${key}`
      return remove.call(this, key)
    }
  })
  await other.goto(velmora.url)
  await other.locator('[data-removed]').waitFor()
  await expect.poll(isThreadStored).toBe(true)
  await other.close()
  // The draft is stored while the page closes, which leaves no time to write the thread.
  await promptBox(page).fill('Ainda não sei')
  await page.reload()
  await shows('Ainda não sei')
  await promptBox(page).fill('')
})

test('a draft with a file survives a crash of its tab, and can then be sent', async () => {
  await newThread(page, 'Festa')
  await attach('lista.txt', 'Bolo de fubá')
  await promptBox(page).pressSequentially('O que falta?')
  await waitForStoredDraft('O que falta?')
  await crash()
  await openThread(page, 'Festa')
  await shows('O que falta?', 'lista.txt')
  api.answer = says('Velas.')
  await promptBox(page).press('Enter')
  // The prompt may be sent a moment later, since the page loads the list of models first.
  await expect.poll(() => JSON.stringify(api.requests)).toContain('Bolo de fubá')
  await waitForReply(page)
  await shows('')
})

test('a draft on the start screen survives a crash, and one with a file survives a reload', async () => {
  await goToGrid(page)
  await promptBox(page).pressSequentially('Para onde vamos')
  await waitForStoredDraft('Para onde vamos')
  await crash()
  await shows('Para onde vamos')
  await attach('mapa.txt', 'Norte')
  await promptBox(page).pressSequentially(' em julho?')
  await waitForStoredDraft('em julho?')
  await page.reload()
  await shows('Para onde vamos em julho?', 'mapa.txt')
  await promptBox(page).press('Enter')
  await waitForReply(page)
  await page.reload()
  await shows('')
})

test('a draft that is sent in one window disappears from the others', async () => {
  await openThread(page, 'Festa')
  await promptBox(page).pressSequentially('Quantas velas?')
  await waitForStoredDraft('Quantas velas?')
  const other = await device.newPage()
  await other.goto(velmora.url)
  await openThread(other, 'Festa')
  await shows('Quantas velas?', '', other)
  await promptBox(other).press('Enter')
  await waitForReply(other)
  await shows('')
  await other.close()
})

test('deleting a thread on another device keeps its unsent draft', async () => {
  await attach('convite.txt', 'Sábado')
  await promptBox(page).pressSequentially('Escreva o convite')
  await waitForStoredDraft('Escreva o convite')
  const other = await device.newPage()
  await other.goto(velmora.url)
  await other.getByRole('article', { name: 'Festa', exact: true }).waitFor()
  // Delays the draft for this window by 100 ms, as in browsers where each window has a process of its own.
  await other.evaluate(() => {
    const read = () => localStorage.getItem('velmora-drafts')
    const { getItem } = Storage.prototype
    let shown = read()
    setInterval(() => {
      const drafts = getItem.call(localStorage, 'velmora-drafts')
      setTimeout(() => {
        shown = drafts
      }, 100)
    }, 5)
    Storage.prototype.getItem = function (key) {
      return key === 'velmora-drafts' ? shown : getItem.call(this, key)
    }
  })
  const phone = await (await newDevice()).newPage()
  await signIn(phone, velmora.url, ana)
  const card = phone.getByRole('article', { name: 'Festa', exact: true })
  await card.getByRole('button', { name: 'Arquivar ou excluir' }).click()
  await card.getByRole('button', { name: 'Excluir permanentemente' }).click()
  await phone.getByRole('dialog').getByRole('button', { name: 'Excluir' }).click()
  await page.getByText('O que você ainda não enviou ficou aqui').waitFor()
  await shows('Escreva o convite', 'convite.txt')
  await expect.poll(() => conversation(page).innerText()).not.toContain('Velas.')
  await page.reload()
  await shows('Escreva o convite', 'convite.txt')
  // The thread exists only once, although the other window learnt of the deletion at the same moment.
  await goToGrid(page)
  expect(await page.getByRole('article', { name: 'Festa', exact: true }).count()).toBe(1)
  await other.close()
})
