import type { BrowserContext, Page } from 'playwright-core'
import { beforeAll, expect } from 'vitest'
import { conversation, newThread, openThread, promptBox, replyEnds, toGrid } from './conversation'
import { ana, enter, newDevice, newStory, type Running, signIn, startVelmora, temporaryFolder } from './kit'
import { type ScriptedApi, says, startScriptedApi } from './scripted-api'

const test = newStory()

let api: ScriptedApi
let velmora: Running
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
  await enter(page, velmora.url, ana, velmora.invite)
})

const attach = async (name: string, text: string) => {
  const choosing = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: 'Adicionar arquivo', exact: true }).click()
  await (await choosing).setFiles({ name, mimeType: 'text/plain', buffer: Buffer.from(text) })
  await page.locator('.prompt-file').getByText(name).waitFor()
}

/** What stands in the prompt box. */
const shows = async (text: string, file = '', where = page) => {
  await expect.poll(() => promptBox(where).inputValue()).toBe(text)
  if (file) await where.locator('.prompt-file').getByText(file).waitFor()
  else await expect.poll(() => where.locator('.prompt-file').count()).toBe(0)
}

/** Whether the device keeps it, which it does a moment after the last key. */
const isKept = (text: string) =>
  expect.poll(() => page.evaluate(() => localStorage.getItem('velmora-drafts'))).toContain(text)

/** The tab ends in the middle of everything, and the person opens another one. */
const crash = async () => {
  await page.goto('chrome://crash').catch(() => {})
  page = await device.newPage()
  await page.goto(velmora.url)
}

test('what was written outlasts the end of its tab, and the model gets it with its file', async () => {
  await newThread(page, 'Festa')
  await attach('lista.txt', 'Bolo de fubá')
  await promptBox(page).pressSequentially('O que falta?')
  await isKept('O que falta?')
  await crash()
  await openThread(page, 'Festa')
  await shows('O que falta?', 'lista.txt')
  api.answer = says('Velas.')
  await promptBox(page).press('Enter')
  // The page may first look which models there are.
  await expect.poll(() => JSON.stringify(api.asked)).toContain('Bolo de fubá')
  await replyEnds(page)
  await shows('')
})

test('so does what was written on the start screen, with a file and without', async () => {
  await toGrid(page)
  await promptBox(page).pressSequentially('Para onde vamos')
  await isKept('Para onde vamos')
  await crash()
  await shows('Para onde vamos')
  await attach('mapa.txt', 'Norte')
  await promptBox(page).pressSequentially(' em julho?')
  await isKept('em julho?')
  await page.reload()
  await shows('Para onde vamos em julho?', 'mapa.txt')
  await promptBox(page).press('Enter')
  await replyEnds(page)
  await page.reload()
  await shows('')
})

test('a draft that is sent in one window leaves the others', async () => {
  await openThread(page, 'Festa')
  await promptBox(page).pressSequentially('Quantas velas?')
  await isKept('Quantas velas?')
  const other = await device.newPage()
  await other.goto(velmora.url)
  await openThread(other, 'Festa')
  await shows('Quantas velas?', '', other)
  await promptBox(other).press('Enter')
  await replyEnds(other)
  await shows('')
  await other.close()
})

test('a thread that is deleted elsewhere leaves what was not sent yet', async () => {
  await attach('convite.txt', 'Sábado')
  await promptBox(page).pressSequentially('Escreva o convite')
  await isKept('Escreva o convite')
  const other = await device.newPage()
  await other.goto(velmora.url)
  await other.getByRole('article', { name: 'Festa', exact: true }).waitFor()
  // What one window keeps reaches the next a moment later where each has a process of its own.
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
  // The other window heard of it in the same moment.
  await toGrid(page)
  expect(await page.getByRole('article', { name: 'Festa', exact: true }).count()).toBe(1)
  await other.close()
})
