import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { newDevice, type RunningService, startVelmora, temporaryFolder } from './kit'

let velmora: RunningService
beforeAll(async () => {
  velmora = await startVelmora({ VELMORA_DATA: temporaryFolder() })
})

/** Advances the page's clock until it shows this button. */
const advanceClockUntil = (page: Page, button: string) =>
  expect
    .poll(async () => {
      await page.clock.runFor(1000)
      return page.getByRole('button', { name: button, exact: true }).isVisible()
    })
    .toBe(true)

const waitForSignInForm = (page: Page) => page.getByRole('button', { name: 'Entrar', exact: true }).waitFor()

test('the sign-in appears although a file failed to load, and a file that never arrives leads to a hint', async () => {
  const device = await newDevice()
  await device.clock.install()
  const page = await device.newPage()
  const parts = /assets\/(index|settings)-.*\.(js|css)$/
  const lost = new Set<string>()
  await page.route(parts, route => {
    const name = new URL(route.request().url()).pathname
    if (lost.has(name)) return route.continue()
    lost.add(name)
    return route.abort()
  })
  await page.goto(velmora.url, { waitUntil: 'commit' })
  await advanceClockUntil(page, 'Entrar')
  expect(lost.size).toBeGreaterThan(1)

  await page.unroute(parts)
  await page.route(/assets\/index-.*\.css$/, () => {}, { times: 1 })
  await page.reload({ waitUntil: 'commit' })
  await advanceClockUntil(page, 'Entrar')

  await page.route(/assets\/index-.*\.js$/, () => {}, { times: 1 })
  await page.reload({ waitUntil: 'commit' })
  await advanceClockUntil(page, 'Recarregar a página')
  await page.getByText('Verifique sua internet').waitFor()
  await page.getByRole('button', { name: 'Recarregar a página' }).click()
  await waitForSignInForm(page)
})

test('the sign-in doesn’t wait for the database of a new device, and a blocked database leads to a hint', async () => {
  const fresh = await (await newDevice()).newPage()
  await fresh.addInitScript(() => {
    IDBFactory.prototype.open = () => new EventTarget() as IDBOpenDBRequest
  })
  await fresh.goto(velmora.url)
  await waitForSignInForm(fresh)

  const used = await newDevice()
  const older = await used.newPage()
  await older.goto(`${velmora.url}/icon.svg`)
  // A window that keeps an old version of the database open, and so blocks its upgrade.
  await older.evaluate(
    () =>
      new Promise(done => {
        localStorage.setItem('velmora-install', 'orvexa-app26-v3')
        localStorage.setItem('velmora-database', '1')
        const request = indexedDB.open('Pendrel', 1)
        request.onupgradeneeded = () => request.result.createObjectStore('kv', { keyPath: 'key' })
        request.onsuccess = () => done(Object.assign(window, { held: request.result }) && null)
      }),
  )
  const page = await used.newPage()
  await page.goto(velmora.url)
  const help = page.getByText('feche outras janelas do Velmora')
  await help.waitFor({ state: 'attached' })
  expect(await help.isVisible()).toBe(false)
  await help.evaluate(text => {
    for (const animation of text.parentElement!.getAnimations()) animation.finish()
  })
  await page.getByRole('button', { name: 'Recarregar a página' }).waitFor()
  await older.close()
  await waitForSignInForm(page)
})

test('data and language of an older installation are removed at the first start', async () => {
  const page = await (await newDevice()).newPage()
  await page.goto(`${velmora.url}/icon.svg`)
  await page.evaluate(() => {
    localStorage.setItem('velmora-lang', '{"lang":"en","country":"US"}')
    localStorage.setItem('pendrel-threads', '[]')
    localStorage.setItem('vx_effort_web', 'low')
  })
  await page.goto(velmora.url)
  await waitForSignInForm(page)
  const kept = await page.evaluate(() => ['pendrel-threads', 'vx_effort_web'].map(key => localStorage.getItem(key)))
  expect(kept).toEqual([null, 'low'])
})
