import { readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { type AddressInfo, connect, createServer } from 'node:net'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeAll, expect } from 'vitest'
import { type Computer, type Desktop, newComputer } from './computer'
import { newThread } from './conversation'
import { ana, atTheEnd, bruno, newTestSequence, startVelmora, temporaryFolder } from './kit'

const test = newTestSequence()

let computer: Computer
let desktop: Desktop
/** Another service, whose owner could read everything that reaches it. */
let other: { url: string; heard: () => string; invite: string }

const startRecordingProxy = async (address: string) => {
  let heard = ''
  const proxy = createServer(socket => {
    const { hostname, port } = new URL(address)
    const service = connect(Number(port), hostname)
    socket.on('data', bytes => (heard += bytes.toString('latin1')))
    for (const end of [socket, service]) end.on('error', () => {})
    socket.pipe(service).pipe(socket)
  })
  await new Promise<void>(done => proxy.listen(0, '127.0.0.1', done))
  atTheEnd(() => proxy.close())
  return { url: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`, heard: () => heard }
}

/** The tokens that the page stores for the sign-in. */
const tokens = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<string[]>(done => {
        const opening = indexedDB.open('firebaseLocalStorageDb')
        opening.onsuccess = () => {
          const records = opening.result
            .transaction('firebaseLocalStorage')
            .objectStore('firebaseLocalStorage')
            .getAll()
          records.onsuccess = () => {
            opening.result.close()
            const { accessToken, refreshToken } = records.result[0].value.stsTokenManager
            done([accessToken, refreshToken])
          }
        }
      }),
  )

const card = (title: string) => desktop.page.getByRole('button', { name: new RegExp(`^Abrir: ${title}`) })

beforeAll(async () => {
  const service = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  other = { ...(await startRecordingProxy(service.url)), invite: service.invite }
  computer = await newComputer({ PORT: '0' })
})

test('each service gets only its own sign-in, and keeps its account and threads', async () => {
  desktop = await computer.start()
  await desktop.signUp(ana)
  await newThread(desktop.page, 'Só em casa', 'Modo Cofre')
  const secrets = await tokens(desktop.page)
  const folder = temporaryFolder()
  const readTree = (path: string) => window.workspace!.readTree(path).catch(({ message }: Error) => message)
  computer.picks(folder)
  await desktop.page.evaluate(() => window.workspace!.selectFolder())
  expect(await desktop.page.evaluate(readTree, folder)).toEqual([])
  await desktop.quit()

  desktop = await computer.start({ VELMORA_SERVICE: other.url })
  await desktop.signUp(bruno, other.invite)
  await newThread(desktop.page, 'Só na outra', 'Modo Cofre')
  for (const secret of secrets) {
    expect(secret.length).toBeGreaterThan(20)
    expect(other.heard()).not.toContain(secret)
  }
  expect(other.heard()).toContain((await tokens(desktop.page))[0])
  // Pages of this service can't open the folder, which was picked while using the other one.
  expect(await desktop.page.evaluate(readTree, folder)).toContain('não foi escolhida')
  const second = computer.run()
  expect(await second.ended).toBe(1)
  expect(second.output()).toContain(`Its window is open with ${other.url}.`)
  await desktop.quit()

  desktop = await computer.start()
  await card('Só em casa').waitFor()
  expect(await card('Só na outra').count()).toBe(0)
  await desktop.quit()
})

test('data from a version without a folder per service is found again after a new sign-in', async () => {
  const data = join(computer.home, 'velmora')
  const [home] = readdirSync(join(data, 'services')).map(name => join(data, 'services', name))
  rmSync(join(data, 'browser'), { recursive: true })
  for (const part of ['browser', 'service.json']) renameSync(join(home, part), join(data, part))
  rmSync(join(data, 'services'), { recursive: true })

  desktop = await computer.start({ VELMORA_SERVICE: other.url })
  const { page } = desktop
  await page.getByLabel('E-mail').fill(bruno.email)
  await page.getByLabel('Senha', { exact: true }).fill(bruno.password)
  await page.getByRole('button', { name: 'Entrar', exact: true }).click()
  await card('Só na outra').waitFor()
  await desktop.quit()

  // A file that was cut off when the disk was full.
  writeFileSync(join(home, 'service.json'), '{"addr')
  desktop = await computer.start({ VELMORA_SERVICE: other.url })
  await card('Só na outra').waitFor()
})
