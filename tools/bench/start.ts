import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Page } from 'playwright-core'

const MANY = 5000

const startService = (data: string) =>
  new Promise<{ url: string; invite: string; stop: () => void }>((done, fail) => {
    const env = { ...process.env, PORT: '0', VELMORA_OPEN: '0', VELMORA_DATA: data }
    const service = spawn(process.execPath, ['dist/service/main.js'], { env })
    let output = ''
    service.stdout.on('data', chunk => {
      output += chunk
      const url = output.match(/Velmora is at (\S+)/)?.[1]
      const invite = output.match(/administrator:\n(\S+)\n/)?.[1]
      if (url && invite) done({ url, invite, stop: () => service.kill() })
    })
    service.once('exit', () => fail(new Error(output)))
  })

const signUp = async (page: Page, invite: string) => {
  await page.getByRole('button', { name: 'Criar conta' }).click()
  const fields = {
    name: 'Ana',
    email: 'ana@exemplo.com',
    password: 'uma senha boa 1',
    again: 'uma senha boa 1',
    invite,
  }
  for (const [name, value] of Object.entries(fields)) await page.locator(`#gate-${name}`).fill(value)
  await page.getByRole('button', { name: 'Criar conta' }).click()
  await page.locator('#loginOverlay').waitFor({ state: 'detached' })
}

/** Puts threads of ten messages each where the page keeps the account's. They are private, so that none goes up. */
const fill = (page: Page) =>
  page.evaluate(async many => {
    const settled = <T>(request: IDBRequest<T>) =>
      new Promise<T>(done => {
        request.onsuccess = () => done(request.result)
      })
    const database = await settled(indexedDB.open('Pendrel'))
    const store = database.transaction('kv', 'readwrite').objectStore('kv')
    const { userId } = JSON.parse((await settled(store.get('pendrel-session'))).value)
    const content = 'Um plano para o lançamento do aplicativo, com datas e responsáveis. '.repeat(8)
    for (let id = 1; id <= many; id++) {
      const ts = Date.now() - id * 5 * 3_600_000
      const messages = Array.from({ length: 10 }, (_, at) => ({ mid: `m${id}-${at}`, role: 'user', content, ts }))
      const card = { title: `Thread ${id}`, desc: content.slice(0, 90), tags: ['plano', 'aplicativo'], kind: 'cofre' }
      const value = JSON.stringify({ id, updatedTs: ts, code: `C${id}`, ...card, messages })
      store.put({ key: `pendrel-threads:${userId}/${id}`, value })
    }
    await settled(store.get('pendrel-session'))
    database.close()
  }, MANY)

/** From the beginning of a reload until something of this kind is painted, in ms; the middle one of five. */
const painted = async (page: Page, selector: string) => {
  const times: number[] = []
  for (let round = 0; round < 5; round++) {
    await page.reload({ waitUntil: 'commit' })
    const time = await page.waitForFunction(
      wanted => document.querySelector(wanted)?.getBoundingClientRect().height && performance.now(),
      selector,
    )
    times.push(Number(await time.jsonValue()))
    // The rest of the start is over, and what is listed has been kept.
    await page.waitForTimeout(5000)
  }
  return times.sort((a, b) => a - b)[2]
}

/** How long somebody with thousands of threads waits for the first of them, beside the empty sign-in of the same program. */
export default async () => {
  const data = mkdtempSync(join(tmpdir(), 'velmora-bench-'))
  const service = await startService(data)
  const browser = await chromium.launch({ executablePath: process.env.CHROMIUM ?? '/usr/bin/chromium' })
  try {
    const page = await browser.newPage({ viewport: { width: 1280, height: 800 }, locale: 'pt-BR' })
    await page.goto(service.url)
    const empty = await painted(page, '#gate-email')
    await signUp(page, service.invite)
    await fill(page)
    await page.reload()
    await page.locator('.card[data-id]').first().waitFor()
    await page.waitForTimeout(5000)
    const cards = await painted(page, '.app:not([inert]) .card[data-id]')
    console.log(`From a reload to the first cards of ${MANY} threads`)
    console.table([
      { what: 'the sign-in', time: `${empty.toFixed(0)} ms`, 'against the sign-in': '1.00' },
      { what: 'the first cards', time: `${cards.toFixed(0)} ms`, 'against the sign-in': (cards / empty).toFixed(2) },
    ])
  } finally {
    await browser.close()
    service.stop()
    rmSync(data, { recursive: true, force: true, maxRetries: 5 })
  }
}
