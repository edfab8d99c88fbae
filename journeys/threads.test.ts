import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Page } from 'playwright-core'
import { beforeAll, expect } from 'vitest'
import {
  ana,
  atTheEnd,
  newDevice,
  newGate,
  newTestSequence,
  signInNewAccount,
  startVelmora,
  temporaryFolder,
} from './kit'

const test = newTestSequence()

let page: Page

beforeAll(async () => {
  const velmora = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  page = await (await newDevice()).newPage()
  await signInNewAccount(page, velmora.url, ana, velmora.invite)
})

const prompt = () => page.locator('#promptInput')
const badge = () => page.locator('.thread-kind-badge')
const title = () => page.getByLabel('Título da thread')
const back = () => page.getByRole('button', { name: 'Voltar', exact: true }).first().click()
const cards = () => page.getByRole('article')
const card = (name: string) => page.getByRole('article', { name, exact: true })
const open = (name: string) =>
  card(name)
    .getByRole('button', { name: /^Abrir: / })
    .click()
const dialog = () => page.getByRole('dialog')

const newThread = async (name?: string, kind?: 'Sincronizada' | 'Modo Cofre') => {
  await page.locator('.new-thread').click()
  if (kind) await page.locator('.tkc-card', { hasText: kind }).getByRole('button').first().click()
  if (!name) return
  await title().fill(name)
  await title().press('Enter')
}

test('a prompt waits until the thread’s kind is chosen, also after a reload', async () => {
  await newThread()
  await prompt().fill('Olá')
  await prompt().press('Enter')
  await page.getByText('Escolha primeiro: Sincronizada (nuvem) ou Modo Cofre (só neste aparelho).').waitFor()
  await expect.poll(() => badge().count()).toBe(0)
  await page.reload()
  await page.locator('.thread-kind-chooser').waitFor()
  await expect.poll(() => prompt().inputValue()).toBe('Olá')
  await page.locator('.tkc-sync button').click()
  await expect.poll(() => badge().textContent()).toBe('Sincronizada')
  await expect.poll(() => page.locator('.thread-kind-chooser').count()).toBe(0)
})

test('a title being typed survives redraws', async () => {
  await title().fill('Reforma da casa')
  await page.evaluate(() => document.querySelector<HTMLElement>('.tracker-switch')!.click())
  await page.locator('.tracker-switch[aria-pressed=true]').waitFor()
  await expect.poll(() => title().inputValue()).toBe('Reforma da casa')
  await back()
  await card('Reforma da casa').waitFor()
})

test('each thread keeps its own draft, and an unused thread is removed', async () => {
  await newThread('Viagem', 'Sincronizada')
  await expect.poll(() => prompt().inputValue()).toBe('')
  // After the title is confirmed, the prompt box has the focus.
  await page.keyboard.type('para o Jalapão')
  await expect.poll(() => prompt().inputValue()).toBe('para o Jalapão')
  await back()
  await open('Reforma da casa')
  await expect.poll(() => prompt().inputValue()).toBe('Olá')
  await page.getByRole('button', { name: 'Threads recentes' }).click()
  await page.locator('#threadSubmenu').getByText('Viagem').click()
  await expect.poll(() => prompt().inputValue()).toBe('para o Jalapão')
  await back()
  await newThread()
  await back()
  await cards().first().waitFor()
  await expect.poll(() => cards().count()).toBe(2)
})

test('choosing a local model in a synced thread creates a private branch with an empty prompt box', async () => {
  await open('Viagem')
  const choose = async () => {
    await page.getByRole('button', { name: / · Texto · / }).click()
    await page.getByRole('group', { name: 'Qwen Local' }).getByRole('option').first().click()
  }
  await choose()
  await dialog().getByRole('button', { name: 'Cancelar' }).click()
  await expect.poll(() => badge().textContent()).toBe('Sincronizada')
  await expect.poll(() => page.getByRole('button', { name: / · Texto · / }).textContent()).not.toContain('qwen')
  await choose()
  await dialog().getByRole('button', { name: 'Criar ramo privado' }).click()
  await badge().getByText('Modo Cofre').waitFor()
  await expect.poll(() => prompt().inputValue()).toBe('')
  await title().fill('Só aqui')
  await title().press('Enter')
  await page.getByRole('button', { name: /^qwen.* · Texto · / }).click()
  await expect.poll(() => page.getByRole('listbox').getByRole('group').count()).toBe(1)
  await page.keyboard.press('Escape')
  await back()
  await card('Só aqui').getByText('Ramo de: Viagem').waitFor()
})

test('the notice about a private thread disappears when another thread is opened', async () => {
  const notice = page.locator('#coopToast.show').getByText('Modo Cofre ativado')
  await newThread('Diário', 'Modo Cofre')
  await notice.waitFor()
  await back()
  await open('Viagem')
  expect(await notice.count()).toBe(0)
  await back()
})

test('an error of the local server appears in the thread that asked', async () => {
  // A server that answers late and with an error, as if it were starting.
  const [asked, answer] = [newGate(), newGate()]
  const server = createServer(async (_, response) => {
    asked.open()
    await answer.opened
    response.writeHead(503, { 'Access-Control-Allow-Origin': '*' }).end()
  }).listen(0, '127.0.0.1')
  atTheEnd(() => server.close())
  await new Promise(done => server.once('listening', done))
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  await page.evaluate(address => localStorage.setItem('velmora-local-llm-url', address), url)
  await page.reload()

  await open('Só aqui')
  await prompt().fill('Um segredo')
  await prompt().press('Enter')
  await asked.opened
  await back()
  await open('Viagem')
  answer.open()
  await page
    .locator('#threadSubmenu')
    .or(page.getByRole('button', { name: 'Threads recentes' }))
    .first()
    .click()
  await page.locator('#threadSubmenu').getByText('Só aqui').click()
  await page.getByText('Servidor local offline.').waitFor()
  await page.locator('#threadSubmenu').getByText('Viagem').click()
  await expect.poll(() => page.getByText('Servidor local offline.').count()).toBe(0)
})

test('making a private thread synced warns that the whole conversation is sent to the cloud', async () => {
  await page.locator('#threadSubmenu').getByText('Só aqui').click()
  await badge().click()
  await dialog().getByText('a conversa inteira').waitFor()
  await dialog().getByRole('button', { name: 'Cancelar' }).click()
  await expect.poll(() => badge().textContent()).toBe('Modo Cofre')
})

test('an archived thread leaves the grid and is listed in the archive', async () => {
  await page.locator('.thread-menu .icon').click()
  await page.getByRole('button', { name: 'Arquivar', exact: true }).click()
  await dialog().getByRole('button', { name: 'Arquivar', exact: true }).click()
  await cards().first().waitFor()
  await expect.poll(() => card('Só aqui').count()).toBe(0)
  await page.getByRole('button', { name: 'Arquivados' }).click()
  await card('Só aqui').waitFor()
})

test('a change that the database refused for a while never overwrites later ones', async () => {
  await page.reload()
  await newThread('Horta', 'Modo Cofre')
  const rename = async (name: string) => {
    await title().fill(name)
    await title().press('Enter')
  }
  await page.evaluate(() => {
    const { put } = IDBObjectStore.prototype
    IDBObjectStore.prototype.put = function (record) {
      if (record.value.includes('Horta de ervas')) throw new DOMException('Full', 'QuotaExceededError')
      return put.call(this, record)
    }
  })
  await rename('Horta de ervas')
  await expect.poll(() => page.evaluate(() => JSON.stringify(localStorage).includes('Horta de ervas'))).toBe(true)
  const earlier = await page.evaluate(() => ({ ...localStorage }))
  await rename('Horta e pomar')
  await expect.poll(() => page.evaluate(() => JSON.stringify(localStorage).includes('Horta'))).toBe(false)
  await page.reload()
  await expect.poll(() => title().inputValue()).toBe('Horta e pomar')

  // After a crash, a browser may restore an older state of the local storage.
  await page.evaluate(before => Object.assign(localStorage, before), earlier)
  await page.reload()
  await expect.poll(() => title().inputValue()).toBe('Horta e pomar')
  await expect.poll(() => page.evaluate(() => JSON.stringify(localStorage).includes('Horta'))).toBe(false)

  // Earlier versions stored such records without a time, so this one counts as newer.
  await page.evaluate(
    () =>
      new Promise<void>(done => {
        const opening = indexedDB.open('Pendrel')
        opening.onsuccess = () => {
          const all = opening.result.transaction('kv').objectStore('kv').getAll()
          all.onsuccess = () => {
            opening.result.close()
            const { key, value } = all.result.find(one => /^pendrel-threads.*Horta e pomar/.test(one.key + one.value))
            localStorage.setItem(key, value.replace('Horta e pomar', 'Horta do quintal'))
            done()
          }
        }
      }),
  )
  await page.reload()
  await expect.poll(() => title().inputValue()).toBe('Horta do quintal')
})
