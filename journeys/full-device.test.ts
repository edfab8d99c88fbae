import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { conversation, newThread, openThread, replyEnds, send } from './conversation'
import { ana, enter, newDevice, signIn, startVelmora, temporaryFolder } from './kit'
import { says, startScriptedApi } from './scripted-api'

/** Asks for more than the browser remembers to have, since only then does it look again. */
const askForMuch = (page: Page) =>
  page.evaluate(async () => {
    const opening = indexedDB.open('Filler')
    opening.onupgradeneeded = () => opening.result.createObjectStore('filler', { autoIncrement: true })
    await new Promise(done => {
      opening.onsuccess = done
    })
    const transaction = opening.result.transaction('filler', 'readwrite')
    for (let part = 0; part < 200; part++) transaction.objectStore('filler').add('x'.repeat(50_000))
    await new Promise(done => {
      transaction.onabort = done
    })
    opening.result.close()
  })

/** What the database has yet to take. */
const strays = (page: Page) =>
  page.evaluate(() => Object.keys(localStorage).filter(key => key.startsWith('pendrel-')).length)

/** A service with one device, whose room and time the test decides. */
const begin = async () => {
  const api = await startScriptedApi()
  const velmora = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_TESTE: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a'] }),
  })
  const device = await newDevice()
  await device.clock.install()
  const page = await device.newPage()
  const browser = await device.newCDPSession(page)
  const { origin } = new URL(velmora.url)
  /** How much the browser lets the page keep, in bytes. */
  const giveRoom = (quotaSize: number) => browser.send('Storage.overrideQuotaForOrigin', { origin, quotaSize })
  const fillUp = async () => {
    await giveRoom(1)
    await askForMuch(page)
  }
  await giveRoom(8_000_000)
  await enter(page, velmora.url, ana, velmora.invite)
  return { api, velmora, device, page, fillUp, giveRoom }
}

test('on a full device everything can be read and goes on, and stands where it belongs once there is room', async () => {
  const { api, page, fillUp, giveRoom } = await begin()
  await newThread(page, 'Diário', 'Modo Cofre')
  await newThread(page, 'Viagem')
  await fillUp()

  const notice = page.getByRole('alert').getByText('Este aparelho está sem espaço')
  const reads = (text: string) => conversation(page).getByText(text).waitFor()
  api.answer = says('Leve um casaco.')
  await send(page, 'O que levo?')
  await replyEnds(page)
  await notice.waitFor()
  await openThread(page, 'Diário')
  await send(page, 'Só meu')
  await expect.poll(() => strays(page)).toBeGreaterThan(1)

  // A browser may lose this alone, and takes it for an installation that it has never seen.
  await page.evaluate(() => localStorage.removeItem('velmora-install'))
  await page.reload()
  await reads('Só meu')
  await openThread(page, 'Viagem')
  await reads('Leve um casaco.')
  await notice.waitFor()

  await giveRoom(8_000_000)
  await expect
    .poll(async () => {
      await page.clock.runFor(5000)
      return strays(page)
    })
    .toBe(0)
  await notice.waitFor({ state: 'detached' })
  await page.reload()
  await reads('Leve um casaco.')
  await openThread(page, 'Diário')
  await reads('Só meu')
})

test('two windows of a full device send each thread once, as it was named last', async () => {
  const { velmora, device, page, fillUp } = await begin()
  const other = await device.newPage()
  await other.goto(velmora.url)
  const phone = await (await newDevice()).newPage()
  await signIn(phone, velmora.url, ana)
  await newThread(page, 'Antes')
  await fillUp()
  const names = ['Um', 'Dois', 'Três', 'Quatro', 'Cinco']
  for (const name of names) {
    await newThread(page, name)
    await other.getByRole('article', { name, exact: true }).waitFor()
    const title = page.getByLabel('Título da thread')
    await title.fill(`${name}!`)
    // Each would send it now.
    await Promise.all([title.press('Enter'), ...[page, other].map(one => one.clock.runFor(1500))])
    await phone
      .getByRole('article', { name: `${name}!`, exact: true })
      .first()
      .waitFor()
  }
  const titles = () => phone.getByRole('article').evaluateAll(cards => cards.map(card => card.ariaLabel))
  await expect.poll(titles).toEqual([...names.map(name => `${name}!`).toReversed(), 'Antes'])
})
