import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Page } from 'playwright-core'
import { beforeAll, expect } from 'vitest'
import { isStored, newThread } from './conversation'
import {
  ana,
  atTheEnd,
  newDevice,
  newTestSequence,
  signIn,
  signInNewAccount,
  startVelmora,
  temporaryFolder,
} from './kit'

const test = newTestSequence()

let page: Page

const card = (name: string, on = page) => on.getByRole('article', { name, exact: true })
const titles = () => page.getByRole('article').evaluateAll(cards => cards.map(card => card.getAttribute('aria-label')))
const side = (name: string | RegExp) => page.getByRole('navigation').getByRole('button', { name })
const search = () => page.getByRole('searchbox')
const dialog = () => page.getByRole('dialog')
/** Changes another part of the page without moving the focus. */
const changeElsewhere = () => page.evaluate(() => document.querySelector<HTMLElement>('#submenuArrow')!.click())

beforeAll(async () => {
  const velmora = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  page = await (await newDevice()).newPage()
  await signInNewAccount(page, velmora.url, ana, velmora.invite)
  for (const name of ['Viagem', 'Reforma', 'Contrato']) {
    await newThread(page, name)
    await side('Threads').first().click()
    await card(name).waitFor()
  }
})

test('marking a favourite by keyboard keeps the focus when the card moves to the front', async () => {
  expect((await titles()).at(-1)).toBe('Viagem')
  const heart = card('Viagem').getByRole('button', { name: 'Favorito' })
  await heart.focus()
  for (const pressed of ['true', 'false']) {
    await page.keyboard.press('Enter')
    await expect
      .poll(() => heart.evaluate(one => [one.getAttribute('aria-pressed'), one === document.activeElement]))
      .toEqual([pressed, true])
  }
})

test('text being typed on a card survives redraws and a reload', async () => {
  const title = card('Viagem').getByLabel('Título')
  await title.fill('Viagem de julho')
  await changeElsewhere()
  await page.locator('#threadSubmenu').waitFor()
  await expect.poll(() => title.inputValue()).toBe('Viagem de julho')
  await title.press('Enter')
  const about = card('Viagem de julho').getByLabel('Descrição')
  await about.fill('Quatro dias, duas crianças')
  await page.locator('#threadSubmenu').getByText('Viagem de julho').waitFor()

  // The text wasn't confirmed, and the focus is still in the field.
  await page.reload()
  await expect
    .poll(() => card('Viagem de julho').getByLabel('Descrição').inputValue())
    .toBe('Quatro dias, duas crianças')
})

test('several tags can be typed in a row, and a click on one finds its threads', async () => {
  const tags = card('Viagem de julho').locator('.tag-text')
  await card('Viagem de julho').getByRole('button', { name: 'Adicionar tag' }).click()
  await expect.poll(() => page.evaluate(() => getSelection()?.toString())).toBe('nova tag')
  await page.keyboard.type('praia')
  await changeElsewhere()
  await page.keyboard.press('Enter')
  await expect.poll(() => tags.count()).toBe(2)
  await page.keyboard.type('família')
  await page.keyboard.press('Tab')
  await card('Viagem de julho').locator('.tag').first().hover()
  await card('Viagem de julho').getByRole('button', { name: 'Remover tag' }).first().dblclick({ delay: 50 })
  await expect.poll(() => tags.allTextContents()).toEqual(['família'])

  const add = async (tag: string, on = page) => {
    await card('Viagem de julho', on).getByRole('button', { name: 'Adicionar tag' }).click()
    await expect.poll(() => on.evaluate(() => getSelection()?.toString())).toBe('nova tag')
    await on.keyboard.type(tag)
  }
  await add('chuva')
  await card('Viagem de julho').locator('.tag').last().hover()
  await card('Viagem de julho').getByRole('button', { name: 'Remover tag' }).last().click({ delay: 100 })
  await expect.poll(() => tags.allTextContents()).toEqual(['família'])

  // Tags that arrive from elsewhere while somebody types don't replace any.
  const long = 'protetor solar para todo mundo'
  await add(long)
  const other = await page.context().newPage()
  await other.goto(page.url())
  await add('mar', other)
  await other.keyboard.press('Tab')
  await card('Viagem de julho', other).getByRole('button', { name: 'Favorito' }).click()
  await card('Viagem de julho').locator('.heart.set').waitFor()
  await other.close()
  await page.keyboard.press('Tab')
  await expect.poll(() => tags.allTextContents()).toEqual(['família', long, 'mar'])
  // The row scrolls back to its first tag when the pointer leaves it.
  await page.mouse.move(0, 0)
  const row = card('Viagem de julho').locator('.tag-list')
  await expect.poll(() => row.evaluate(one => [one.scrollWidth > one.clientWidth, one.scrollLeft])).toEqual([true, 0])

  await side('Tags').click()
  await page.getByRole('button', { name: 'família 1' }).click()
  await page.getByRole('heading', { name: 'Tag: família' }).waitFor()
  await expect.poll(titles).toEqual(['Viagem de julho'])
})

test('Ctrl+F opens the search, whose scope can be chosen', async () => {
  await side('Threads').first().click()
  await page.keyboard.press('Control+f')
  await page.keyboard.type('CRIANÇAS')
  await expect.poll(titles).toEqual(['Viagem de julho'])
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await expect.poll(() => page.getByLabel('Título da thread').inputValue()).toBe('Viagem de julho')
  await page.goBack()
  await page.getByRole('button', { name: 'Onde buscar' }).click()
  await page.locator('#searchScopeMenu').getByRole('button', { name: 'Projetos' }).click()
  await page.getByText('Não achei nada com isso').waitFor()
  await search().fill('')
  await expect.poll(titles).toHaveLength(3)
})

test('a pinned thread moves to the front, and a double click doesn’t pin another one', async () => {
  const last = (await titles()).at(-1)!
  const box = (await card(last).getByRole('button', { name: 'Fixar' }).boundingBox())!
  await page.mouse.move(box.x + box.width / 2, box.y + box.height / 2)
  for (const clickCount of [1, 2]) {
    await page.mouse.down({ clickCount })
    await page.mouse.up({ clickCount })
    await expect.poll(async () => (await titles())[0]).toBe(last)
  }
  expect(await page.locator('.pinned-card').count()).toBe(1)
})

test('a thread can be put into a new project, and stays when that is removed', async () => {
  await side('Novo projeto').click()
  await dialog().getByRole('button', { name: 'Salvar' }).click()
  await page.getByText('Digite um nome para o projeto.').waitFor()
  await page.getByRole('button', { name: 'OK', exact: true }).click()
  await dialog().getByLabel('Nome do projeto').fill('Casa')
  await dialog().getByLabel('Nome do projeto').press('Enter')
  await card('Reforma').getByLabel('Projeto').selectOption('Casa')
  await side('Casa 1').click()
  await page.getByRole('heading', { name: 'Casa' }).waitFor()
  await expect.poll(titles).toEqual(['Reforma'])

  await side('Remover projeto').last().click()
  await dialog().getByRole('button', { name: 'Remover' }).click()
  await expect.poll(titles).toHaveLength(3)
  await expect.poll(() => card('Reforma').getByLabel('Projeto').inputValue()).toBe('')
})

test('everything on a card can be reached by keyboard in a few steps', async () => {
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key)
  }
  await card('Viagem de julho')
    .getByRole('button', { name: /^Abrir: / })
    .focus()
  // Tab goes to the title and the heart; arrow keys go along a row of buttons or tags.
  await press('Tab', 'Tab', 'ArrowLeft', 'Enter')
  await card('Viagem de julho').locator('.pin.set').waitFor()
  // To the description, the project, and the first tag.
  await press('Tab', 'Tab', 'Tab', 'ArrowRight', 'Delete', 'Tab')
  await expect.poll(() => card('Viagem de julho').locator('.tag-text').allTextContents()).toEqual(['família', 'mar'])
  expect(await card('Viagem de julho').evaluate(one => one.contains(document.activeElement))).toBe(false)
})

test('archived threads can be restored, and deleted ones stay deleted', async () => {
  const putAway = () => card('Contrato').getByRole('button', { name: 'Arquivar ou excluir' }).click()
  await putAway()
  await page.keyboard.press('Escape')
  await card('Contrato').getByRole('button', { name: 'Arquivar', exact: true }).waitFor({ state: 'detached' })
  await putAway()
  await card('Contrato').getByRole('button', { name: 'Arquivar', exact: true }).click()
  await dialog().getByRole('button', { name: 'Arquivar' }).click()
  await expect.poll(titles).not.toContain('Contrato')

  await side('Arquivados').click()
  await card('Contrato').getByRole('button', { name: 'Restaurar' }).click()
  await page.getByText('Nada arquivado por aqui').waitFor()
  await side('Threads').first().click()
  const remove = async () => {
    await putAway()
    await card('Contrato').getByRole('button', { name: 'Excluir permanentemente' }).click()
  }
  await remove()
  await dialog().getByText('Ela NÃO está arquivada').waitFor()
  await dialog().getByRole('button', { name: 'Cancelar' }).click()
  await card('Contrato').waitFor()
  await remove()
  await dialog().getByRole('button', { name: 'Excluir' }).click()
  await expect.poll(titles).toHaveLength(2)
  await page.reload()
  await card('Reforma').waitFor()
  await expect.poll(titles).toHaveLength(2)
})

test('a thread can be deleted while the others are still being loaded', async () => {
  await newThread(page, 'Recibo')
  await side('Threads').first().click()
  // A new window shows these cards until its threads are loaded.
  await expect.poll(() => isStored(page, /^\[.*"title":"Recibo"/), { timeout: 30_000 }).toBe(true)
  const loading = await page.context().newPage()
  await loading.addInitScript(() => {
    const { getAll } = IDBObjectStore.prototype
    // Only the threads are read in parts.
    IDBObjectStore.prototype.getAll = function (range, size) {
      const request = getAll.call(this, range, size)
      return size ? ({ transaction: request.transaction } as typeof request) : request
    }
  })
  await loading.goto(page.url())
  await card('Recibo', loading).getByRole('button', { name: 'Arquivar ou excluir' }).click()
  await card('Recibo', loading).getByRole('button', { name: 'Excluir permanentemente' }).click()
  await loading.getByRole('dialog').getByRole('button', { name: 'Excluir' }).click()
  await card('Recibo', loading).waitFor({ state: 'detached' })
  await card('Recibo').waitFor({ state: 'detached' })
  await loading.close()
})

test('a click on "Abrir" still works when the card grows by a line', async () => {
  await page.setViewportSize({ width: 600, height: 900 })
  await card('Reforma').getByLabel('Projeto').selectOption('Trabalho')
  await card('Reforma').getByLabel('Descrição').fill('Cozinha e banheiro')
  await card('Reforma')
    .getByRole('button', { name: /^Abrir: / })
    .click({ delay: 200 })
  await page.getByLabel('Título da thread').waitFor()
  await page.goBack()
  await page.setViewportSize({ width: 1440, height: 900 })
})

test('the grid works before the service answers, and so do the browser’s Back and Forward', async () => {
  const unanswered = /identitytoolkit|securetoken/
  await page.route(unanswered, () => {})
  await page.reload()
  await card('Reforma')
    .getByRole('button', { name: /^Abrir: / })
    .click()
  await page.getByLabel('Título da thread').waitFor()
  await page.reload()
  await page.getByLabel('Título da thread').waitFor()
  await page.goBack()
  await card('Reforma').waitFor()
  await page.goForward()
  await expect.poll(() => page.getByLabel('Título da thread').inputValue()).toBe('Reforma')
  await page.goBack()
  await card('Reforma').getByLabel('Descrição').fill('Escrita cedo')
  await card('Reforma').getByLabel('Descrição').press('Enter')
  await page.unroute(unanswered)
  await page.reload()
  await expect.poll(() => card('Reforma').getByLabel('Descrição').inputValue()).toBe('Escrita cedo')
})

test('on a narrow screen, swipes open and close the drawers', async () => {
  await page.setViewportSize({ width: 390, height: 800 })
  await page.getByRole('button', { name: 'Abrir menu' }).waitFor()
  const swipe = (from: number, to: number, down = 0) =>
    page.evaluate(
      ([from, to, down]) => {
        const send = (type: string, clientX: number, clientY: number) => {
          const touch = new Touch({ identifier: 1, target: document.body, clientX, clientY })
          const touches = type === 'touchstart' ? [touch] : []
          document.body.dispatchEvent(new TouchEvent(type, { touches, changedTouches: [touch], bubbles: true }))
        }
        send('touchstart', from, 400)
        send('touchend', to, 400 + down)
      },
      [from, to, down],
    )
  const openDrawers = () => page.locator('.left-open').count()
  // Repeated, since the change of the width closes the drawers a moment later.
  const pullOut = () => swipe(10, 100).then(openDrawers)
  await expect.poll(pullOut).toBe(1)
  await swipe(200, 100)
  await expect.poll(openDrawers).toBe(0)
  await swipe(385, 200)
  await page.locator('.right-open').getByText('Chat aberto', { exact: true }).waitFor()
  await swipe(100, 300)
  await expect.poll(() => page.locator('.right-open').count()).toBe(0)
  // Swipes from the middle or while scrolling open nothing.
  await swipe(100, 300)
  await swipe(10, 100, 120)
  await page.getByRole('button', { name: 'Abrir menu' }).click()
  await expect.poll(openDrawers).toBe(1)
  await page.keyboard.press('Escape')

  // The browser's Back first closes a drawer or dialog over a thread, and only then the thread.
  await card('Reforma')
    .getByRole('button', { name: /^Abrir: / })
    .click()
  await page.getByLabel('Título da thread').waitFor()
  await swipe(385, 200)
  await page.locator('.right-open').waitFor()
  await page.goBack()
  await page.locator('.right-open').waitFor({ state: 'detached' })
  await page.getByLabel('Título da thread').waitFor()
  await page.keyboard.press('Control+k')
  await page.getByRole('dialog', { name: 'Concierge' }).waitFor()
  await page.goBack()
  await page.getByRole('dialog', { name: 'Concierge' }).waitFor({ state: 'detached' })
  await page.getByLabel('Título da thread').waitFor()
  await page.goBack()
  await card('Reforma').waitFor()
  await swipe(385, 200)
  await page.locator('.right-open').getByText('Chat aberto', { exact: true }).waitFor()
  await page.goBack()
  await page.locator('.right-open').waitFor({ state: 'detached' })
  await page.keyboard.press('Control+k')
  await page.getByRole('dialog', { name: 'Concierge' }).waitFor()
  await page.goBack()
  await page.getByRole('dialog', { name: 'Concierge' }).waitFor({ state: 'detached' })
  await card('Reforma').waitFor()

  // A wider window shows the panel at once.
  await page.setViewportSize({ width: 1440, height: 900 })
  await page.locator('.right').getByText('Chat aberto', { exact: true }).waitFor()
})

test('on a phone the first tap on a card doesn’t start editing, and a tap on its details opens it', async () => {
  const phone = await (
    await newDevice({ viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true })
  ).newPage()
  await signIn(phone, page.url(), ana)
  const title = card('Reforma', phone).getByLabel('Título')
  const isTyping = () => title.evaluate(field => field === document.activeElement)
  await card('Reforma', phone).tap({ position: { x: 60, y: 20 } })
  expect(await isTyping()).toBe(false)
  await title.tap()
  expect(await isTyping()).toBe(true)
  await card('Reforma', phone).getByTitle('Identificador desta thread').tap()
  await phone.getByLabel('Título da thread').waitFor()
})

test('the page links to the desktop program only if the service has an address for its releases', async () => {
  const link = (on: Page) => on.getByRole('link', { name: 'Baixar Módulo Code' })
  expect(await link(page).count()).toBe(0)
  const url = 'https://exemplo.com/velmora-1.9.0'
  const releases = createServer((_, answer) => {
    answer.setHeader('Access-Control-Allow-Origin', '*').end(JSON.stringify({ version: '1.9.0', url }))
  })
  await once(releases.listen(0, '127.0.0.1'), 'listening')
  atTheEnd(() => releases.close())
  const { port } = releases.address() as AddressInfo
  const velmora = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    VELMORA_RELEASES: `http://127.0.0.1:${port}/latest.json`,
  })
  const visitor = await (await newDevice()).newPage()
  await signInNewAccount(visitor, velmora.url, ana, velmora.invite)
  await expect.poll(() => link(visitor).getAttribute('href')).toBe(url)
})

test('tags in a full row don’t move away from the pointer', async () => {
  await newThread(page, 'Receitas')
  await side('Threads').first().click()
  await card('Receitas').getByRole('button', { name: 'Adicionar tag' }).click()
  for (const tag of ['família', 'férias']) {
    await page.keyboard.type(tag)
    await page.keyboard.press('Enter')
  }
  await page.keyboard.type('mar')
  await page.keyboard.press('Tab')
  // Moves the focus and the pointer away from the card.
  await search().focus()
  await page.mouse.move(0, 0)
  const { x, y, width, height } = (await card('Receitas').locator('.tag').last().boundingBox())!
  await page.mouse.click(x + width / 2, y + height / 2)
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe('mar')
})
