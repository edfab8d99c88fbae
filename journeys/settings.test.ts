import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { BrowserContext, Page } from 'playwright-core'
import { beforeAll, expect } from 'vitest'
import { isStored } from './conversation'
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

const test = newTestSequence()

const folder = temporaryFolder()
let velmora: RunningService
let home: BrowserContext
let desk: Page
let phone: Page

beforeAll(async () => {
  velmora = await startVelmora({ VELMORA_DATA: folder })
  home = await newDevice()
  desk = await home.newPage()
  await signInNewAccount(desk, velmora.url, ana, velmora.invite)
  phone = await (await newDevice()).newPage()
  await signIn(phone, velmora.url, ana)
})

const card = (page: Page, name: string) => page.getByRole('article', { name, exact: true })

const newThread = async (page: Page, name: string, kind: 'sync' | 'cofre') => {
  await page.locator('.new-thread').first().click()
  await page.locator(`.tkc-${kind} button`).first().click()
  await page.getByLabel('Título da thread').fill(name)
  await page.getByLabel('Título da thread').press('Enter')
  await page.getByRole('button', { name: 'Voltar', exact: true }).first().click()
  await card(page, name).waitFor()
}

const startAction = async (page: Page, action: string) => {
  await page.getByRole('button', { name: 'Configurações' }).click()
  await page.getByRole('tab', { name: 'Armazenamento' }).click()
  await page.getByRole('tabpanel').getByRole('button', { name: action }).click()
}
const answer = (page: Page, button: string) =>
  page.getByRole('dialog').last().getByRole('button', { name: button }).click()
const confirmNotice = async (page: Page, text: string | RegExp) => {
  await page.getByRole('dialog').last().getByText(text).waitFor()
  await answer(page, 'OK')
}
const closeSettings = (page: Page) => page.getByRole('button', { name: 'Fechar' }).last().click()

/**
 * Damages the stored data, as an old version or a disk error could: changes the synced thread's title, and adds a file to the
 * Vault thread and one of another account.
 */
const tamper = (page: Page) =>
  page.evaluate(async () => {
    const database = await new Promise<IDBDatabase>(done => {
      const opening = indexedDB.open('Pendrel')
      opening.onsuccess = () => done(opening.result)
    })
    const work = database.transaction(['kv', 'files'], 'readwrite')
    const records = work.objectStore('kv').getAll()
    records.onsuccess = () => {
      for (const { key, value } of records.result) {
        if (!key.startsWith('pendrel-threads:')) continue
        const thread = JSON.parse(value)
        if (thread.kind === 'sync') thread.title = 'Estragada'
        else thread.attachments = [{ name: 'foto.png', type: 'image/png', storageId: 'file_da_ana' }]
        work.objectStore('kv').put({ key, value: JSON.stringify(thread) })
      }
    }
    for (const id of ['file_da_ana', 'file_do_bruno']) {
      work.objectStore('files').put({ id, data: 'AAAA', meta: {}, savedAt: 1 })
    }
    await new Promise(done => {
      work.oncomplete = done
    })
    database.close()
  })

const files = (page: Page) =>
  page.evaluate(
    () =>
      new Promise(done => {
        const opening = indexedDB.open('Pendrel')
        opening.onsuccess = () => {
          const keys = opening.result.transaction('files').objectStore('files').getAllKeys()
          keys.onsuccess = () => {
            opening.result.close()
            done(keys.result)
          }
        }
      }),
  )

test('clearing the cache restores the synced threads from the cloud and keeps private ones', async () => {
  await newThread(desk, 'Receitas', 'sync')
  await newThread(desk, 'Diário', 'cofre')
  await newThread(phone, 'Contas do celular', 'cofre')
  await card(phone, 'Receitas').waitFor()
  await tamper(desk)
  await desk.reload()
  await card(desk, 'Estragada').waitFor()

  await home.setOffline(true)
  await startAction(desk, 'Limpar cache local')
  await confirmNotice(desk, /A sincronização não está disponível agora|A nuvem não responde agora/)
  await home.setOffline(false)
  await closeSettings(desk)
  await card(desk, 'Diário').waitFor()

  await startAction(desk, 'Limpar cache local')
  await desk.getByText('Preservados neste aparelho: 1 thread(s) em Modo Cofre e os anexos/imagens.').waitFor()
  await answer(desk, 'Limpar cache local')
  await confirmNotice(desk, 'Cache local limpo. As threads foram rebaixadas da nuvem.')
  await card(desk, 'Receitas').waitFor()
  await desk.reload()
  await card(desk, 'Receitas').waitFor()
  await card(desk, 'Diário').waitFor()
  await expect.poll(() => files(desk)).toEqual(['file_da_ana', 'file_do_bruno'])
})

test('clearing the cache reports an error if the stored data can’t be read', async () => {
  const page = await home.newPage()
  await page.addInitScript(() => {
    const { getAll } = IDBObjectStore.prototype
    IDBObjectStore.prototype.getAll = function (range, ...more) {
      if ((range as IDBKeyRange)?.lower?.startsWith('pendrel-threads:')) throw new DOMException('', 'UnknownError')
      return getAll.call(this, range, ...more)
    }
  })
  await page.goto(velmora.url)
  await answer(page, 'Cancelar')
  await startAction(page, 'Limpar cache local')
  await confirmNotice(page, /^Não foi possível ler seus dados neste aparelho/)
  await page.close()
})

test('erasing all data needs a connection and a typed confirmation, and spares private threads on other devices', async () => {
  await home.setOffline(true)
  await startAction(desk, 'Apagar todos os dados')
  await confirmNotice(desk, /Nada foi apagado. Conecte-se e tente novamente./)
  await home.setOffline(false)
  await closeSettings(desk)

  await desk.getByRole('button', { name: 'Configurações' }).click()
  await desk.getByRole('tab', { name: 'Base de Conhecimento' }).click()
  await answer(desk, 'Novo projeto de conhecimento')
  await desk.getByLabel('Nome do novo projeto:').last().fill('Virada')
  await answer(desk, 'Salvar')
  await desk.getByRole('listitem').getByText('Virada').waitFor()
  await closeSettings(desk)

  const erase = async (typed: string) => {
    await startAction(desk, 'Apagar todos os dados')
    // The page asks the cloud first, and may still be reconnecting.
    const question = desk.getByRole('dialog', { name: /^APAGAR/ })
    await question.getByText('Seus projetos de conhecimento também permanecem').waitFor({ timeout: 40_000 })
    await answer(desk, 'Apagar todos os dados')
    await desk.getByLabel('Para confirmar, digite APAGAR (em maiúsculas):').last().fill(typed)
    await answer(desk, 'Salvar')
  }
  await erase('apagar')
  await confirmNotice(desk, 'Cancelado — nada foi apagado.')
  await closeSettings(desk)
  await card(desk, 'Diário').waitFor()

  await phone.context().setOffline(true)
  await erase('APAGAR')
  await desk.getByText('Todos os dados foram apagados, aqui e na nuvem.').waitFor()
  expect(await isStored(desk, 'Diário')).toBe(false)
  await answer(desk, 'OK')
  await expect.poll(() => desk.getByRole('article').count()).toBe(0)
  await expect.poll(() => files(desk)).toEqual(['file_do_bruno'])
  await expect.poll(() => card(phone, 'Receitas').count()).toBe(1)

  await phone.context().setOffline(false)
  await card(phone, 'Receitas').waitFor({ state: 'detached' })
  await card(phone, 'Contas do celular').waitFor()
  await desk.reload()
  await desk.getByRole('button', { name: 'Criar minha primeira thread' }).waitFor()
  await velmora.stop()
  expect(readFileSync(join(folder, 'velmora.db')).includes('Receitas')).toBe(false)
})
