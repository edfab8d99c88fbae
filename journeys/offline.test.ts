import { once } from 'node:events'
import { cpSync, readdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join, resolve } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { isStored, newThread, openThread } from './conversation'
import { ana, newDevice, signInNewAccount, startVelmora, temporaryFolder } from './kit'

const DIST = process.env.VELMORA_DIST ?? 'dist'

/** Starts the service with a build in which all files of the page have new names, as after any change of the code. */
const startNextVersion = async (environment: Record<string, string>) => {
  const root = temporaryFolder()
  const folder = join(root, 'dist')
  // The compressed copies contain the old names.
  cpSync(DIST, folder, { recursive: true, filter: name => !name.endsWith('.br') })
  symlinkSync(resolve('node_modules'), join(root, 'node_modules'))
  const page = join(folder, 'page')
  const renamed = (text: string) => text.replace(/(?<=-[\w-]{4})[\w-]{4}(?=\.(js|css|woff2)\b)/g, 'next')
  for (const name of readdirSync(page, { recursive: true, encoding: 'utf8' })) {
    const path = join(page, name)
    if (!/\.(js|css|html)$/.test(name)) continue
    writeFileSync(path, renamed(readFileSync(path, 'utf8')).replace('VERSION = "', 'VERSION = "next'))
  }
  const assets = join(page, 'assets')
  for (const name of readdirSync(assets)) renameSync(join(assets, name), join(assets, renamed(name)))
  process.env.VELMORA_DIST = folder
  try {
    return await startVelmora(environment)
  } finally {
    process.env.VELMORA_DIST = DIST
  }
}

/** The versions of the page that the device has cached completely. */
const versions = (page: Page) =>
  page.evaluate(async () => {
    const complete: string[] = []
    for (const name of await caches.keys()) if (await (await caches.open(name)).match('/')) complete.push(name)
    return complete
  })

/** The cached files, without the hashes in their names. */
const cachedFiles = (page: Page) =>
  page.evaluate(async () => {
    const files: string[] = []
    for (const name of await caches.keys()) {
      for (const { url } of await (await caches.open(name)).keys()) files.push(url.replace(/.*\/|-.{8}(?=\.\w+$)/g, ''))
    }
    return files
  })

/** Switches the profile dialog to Spanish, and closes it without saving. */
const lookInSpanish = async (page: Page) => {
  await page.getByRole('button', { name: 'Ana Prado' }).click()
  await page.getByRole('button', { name: 'Meu perfil' }).click()
  await page.getByLabel('Idioma').selectOption('Español')
  await page.getByRole('heading', { name: 'Mi perfil' }).waitFor()
  await page.keyboard.press('Escape')
}

const script = (page: Page) => page.locator('script[type=module]').getAttribute('src')

test('the page starts offline, and an open page keeps its version until it is reloaded', async () => {
  const VELMORA_DATA = temporaryFolder()
  const first = await startVelmora({ VELMORA_DATA })
  const device = await newDevice({ serviceWorkers: 'allow' })
  const page = await device.newPage()
  await signInNewAccount(page, first.url, ana, first.invite)
  await newThread(page, 'Feita na rede')
  await expect.poll(async () => (await versions(page)).length).toBe(1)
  const old = await script(page)
  // Beyond the files of each start, only used files are cached.
  await expect.poll(() => cachedFiles(page)).toContain('inside.js')
  await lookInSpanish(page)
  await expect.poll(() => cachedFiles(page)).toContain('es.js')
  for (const part of ['ru.js', 'pdf.js', 'diagram.js']) expect(await cachedFiles(page)).not.toContain(part)

  // The service worker leaves requests to other servers alone, so a model server that was switched off can't seem to respond.
  const models = createServer((_, answer) => answer.setHeader('Access-Control-Allow-Origin', '*').end('[]'))
  await once(models.listen(0, '127.0.0.1'), 'listening')
  const address = `http://127.0.0.1:${(models.address() as AddressInfo).port}/api/tags`
  const isAlive = () =>
    page.evaluate(
      url =>
        fetch(url)
          .then(answer => answer.ok)
          .catch(() => false),
      address,
    )
  expect(await isAlive()).toBe(true)
  models.closeAllConnections()
  models.close()
  expect(await isAlive()).toBe(false)

  await first.stop()
  await page.goto(`${first.url}/index.html`)
  await expect.poll(() => page.getByLabel('Título da thread').inputValue()).toBe('Feita na rede')

  const next = await startNextVersion({ VELMORA_DATA, PORT: new URL(first.url).port })
  // The page asks for the account's role until the service answers.
  await page.getByRole('button', { name: 'Admin', exact: true }).waitFor({ timeout: 30_000 })
  // An open page still has the files that it used before.
  await lookInSpanish(page)
  expect(await script(page)).toBe(old)
  // Unused files of the old version are gone. The error blames neither the document nor the network.
  const choosing = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: 'Ou selecione arquivos' }).click()
  await (await choosing).setFiles('common/extract/fixtures/artigo.pdf')
  await page.getByRole('button', { name: 'Copiar conteúdo (extrair texto)' }).click()
  await page.getByText('Uma parte do Velmora não foi carregada').waitFor()

  await page.reload()
  await page.getByRole('button', { name: 'Ana Prado' }).waitFor()
  expect(await script(page)).not.toBe(old)
  await expect.poll(async () => (await versions(page)).length).toBe(2)

  // The used files are cached in the new version too.
  await expect.poll(async () => (await cachedFiles(page)).filter(name => name === 'es.js').length).toBe(2)
  await next.stop()
  await page.reload()
  await expect.poll(() => page.getByLabel('Título da thread').inputValue()).toBe('Feita na rede')
  expect(await script(page)).not.toBe(old)

  // The old version is deleted when its last page closes.
  await page.close()
  const reopened = await device.newPage()
  await reopened.goto(first.url)
  await reopened.getByRole('article', { name: 'Feita na rede' }).waitFor()
  await expect.poll(async () => (await versions(reopened)).length).toBe(1)
})

test('a part that was first needed behind a network’s sign-in page works once the service is back', async () => {
  const VELMORA_DATA = temporaryFolder()
  const velmora = await startVelmora({ VELMORA_DATA })
  const PORT = new URL(velmora.url).port
  const device = await newDevice({ serviceWorkers: 'allow' })
  const page = await device.newPage()
  await signInNewAccount(page, velmora.url, ana, velmora.invite)
  await expect.poll(() => cachedFiles(page)).toContain('inside.js')
  await velmora.stop()

  const hotel = createServer((_, answer) => answer.setHeader('Content-Type', 'text/html').end('<h1>Hotel</h1>'))
  await once(hotel.listen(Number(PORT), '127.0.0.1'), 'listening')
  const refused = page.waitForEvent('console', message => message.text().includes('Idioma indisponível'))
  await page.getByRole('button', { name: 'Ana Prado' }).click()
  await page.getByRole('button', { name: 'Meu perfil' }).click()
  await page.getByLabel('Idioma').selectOption('Español')
  await refused
  hotel.closeAllConnections()
  await new Promise(done => hotel.close(done))

  await startVelmora({ VELMORA_DATA, PORT })
  await page.reload()
  await lookInSpanish(page)
})

/** Blocks the page's database with a transaction until the returned function is called. */
const occupy = async (page: Page) => {
  await page.evaluate(
    () =>
      new Promise<void>(begun => {
        const opening = indexedDB.open('Pendrel')
        opening.onsuccess = () => {
          const store = opening.result.transaction('kv', 'readwrite').objectStore('kv')
          const goOn = () => {
            begun()
            if (document.title) opening.result.close()
            else store.get('').onsuccess = goOn
          }
          store.get('').onsuccess = goOn
        }
      }),
  )
  return () =>
    page.evaluate(() => {
      document.title = 'free'
    })
}

test('text typed offline is kept even if the window closes while the database is busy', async () => {
  const velmora = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  const device = await newDevice({ serviceWorkers: 'allow' })
  const page = await device.newPage()
  await signInNewAccount(page, velmora.url, ana, velmora.invite)
  await newThread(page, 'Viagem')
  await expect.poll(() => isStored(page, 'Viagem')).toBe(true)
  await page.evaluate(() => navigator.serviceWorker.ready)
  const other = await device.newPage()
  await other.goto(`${velmora.url}/early.js`)
  await device.setOffline(true)
  await page.reload()
  await page.getByLabel('Título da thread').waitFor()
  const second = await device.newPage()
  await second.goto(velmora.url)
  await second.getByRole('main').getByRole('button', { name: 'Nova thread' }).click()
  // Until it has a name, this thread counts as unused, and the next start would remove it.
  await expect.poll(() => isStored(second, '"title":"Nova Thread"')).toBe(true)
  const free = await occupy(other)
  const nameAndClose = async (window: Page, title: string) => {
    await window.getByLabel('Título da thread').fill(title)
    const closed = window.waitForEvent('close')
    await window.close({ runBeforeUnload: true })
    await closed
  }
  await nameAndClose(page, 'Férias')
  await nameAndClose(second, 'Ideias')
  await free()
  await other.goto(velmora.url)
  await openThread(other, 'Férias')
  await openThread(other, 'Ideias')
})
