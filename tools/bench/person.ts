import type { Page } from 'playwright-core'
import type { startService } from './service'

export const THREAD_COUNT = 5000

/** Signs in to the real page, with an account that has finished the onboarding. */
export const signIn = async (page: Page, service: Awaited<ReturnType<typeof startService>>) => {
  const { url, uid, token, account } = service
  const profile = { name: 'Ana', nickname: 'Ana', lang: 'pt', country: 'BR', onboarded: true, toured: true }
  const body = JSON.stringify(profile)
  await fetch(`${url}/users/${uid}/profile.json?auth=${token}`, { method: 'PATCH', body })
  await page.goto(url)
  await page.locator('#gate-email').fill(account.email)
  await page.locator('#gate-password').fill(account.password)
  await page.getByRole('button', { name: 'Entrar', exact: true }).click()
  await page.locator('#loginOverlay').waitFor({ state: 'detached' })
}

/** Writes threads of ten messages each into the page's database. They are private, so that they aren't synced. */
export const addThreads = async (page: Page) => {
  await page.evaluate(async many => {
    const settled = <T>(request: IDBRequest<T>) =>
      new Promise<T>(done => {
        request.onsuccess = () => done(request.result)
      })
    const database = await settled(indexedDB.open('Pendrel'))
    const store = database.transaction('kv', 'readwrite').objectStore('kv')
    const { userId } = JSON.parse((await settled(store.get('pendrel-session'))).value)
    const words = 'plano lançamento aplicativo conversa reunião código banco viagem roteiro cliente zebra'.split(' ')
    let seed = 1
    const text = (length: number) =>
      Array.from({ length }, () => words[(seed = (seed * 16807) % 2147483647) % words.length]).join(' ')
    for (let id = 1; id <= many; id++) {
      const ts = Date.now() - id * 5 * 3_600_000
      // Only some threads contain a given word.
      const said = text(3).repeat(20)
      const messages = Array.from({ length: 10 }, (_, at) => ({ mid: `m${id}-${at}`, role: 'user', content: said, ts }))
      const card = { title: text(2), desc: text(3), tags: [text(1)], kind: 'cofre' }
      const value = JSON.stringify({ id, updatedTs: ts, code: `C${id}`, ...card, messages })
      store.put({ key: `pendrel-threads:${userId}/${id}`, value })
    }
    await settled(store.get('pendrel-session'))
    database.close()
  }, THREAD_COUNT)
  await page.reload()
  await page.locator('.card[data-id]').first().waitFor()
  // By then all threads are read, and the list is cached.
  await page.waitForTimeout(5000)
}
