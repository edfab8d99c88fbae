import type { Page } from 'playwright-core'
import { beforeAll, expect, test, vi } from 'vitest'
import { knowledgeStatus, uploadDocument } from '../common/knowledge'
import { publishThread, readPublicThread } from '../common/publishing'
import { conversation, dropFiles, goToGrid, isStored, newThread, openThread, send, waitForReply } from './conversation'
import { ana, makeAccount, newDevice, type RunningService, signIn, signOut, startVelmora, temporaryFolder } from './kit'
import { says, startScriptedApi } from './scripted-api'

let velmora: RunningService
let desk: Page
let phone: Page
let uid = ''
let token = ''

const analysis = {
  resumo: 'Regras da piscina.',
  nodes: [{ id: 'piscina', label: 'Piscina', type: 'conceito', summary: 'Aquecida aos sábados.' }],
  edges: [],
  perguntas: {},
}

/** Sends a request to the service as Ana. */
const ask = (path: string, body: object, method = 'POST') =>
  fetch(velmora.url + path, {
    method,
    headers: { 'content-type': 'application/json', authorization: `Bearer ${token}` },
    body: JSON.stringify(body),
  })

beforeAll(async () => {
  const api = await startScriptedApi()
  api.answer = asked =>
    says(/^(Documento:|Analise o texto)/.test(asked.question) ? JSON.stringify(analysis) : 'Sim.')(asked)
  velmora = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_TESTE: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a'] }),
  })
  await makeAccount(velmora.url, ana, velmora.invite)
  const credentials = { ...ana, returnSecureToken: true }
  const account = await ask('/identitytoolkit.googleapis.com/v1/accounts:signInWithPassword', credentials)
  ;({ localId: uid, idToken: token } = await account.json())
  const devices = await Promise.all([newDevice(), newDevice()])
  ;[desk, phone] = await Promise.all(devices.map(device => device.newPage()))
  await Promise.all([desk, phone].map(page => signIn(page, velmora.url, ana)))
})

/** Adds files to a device's storage, and returns the keys of all files there. */
const filesOn = (page: Page, more: string[] = []) =>
  page.evaluate(
    more =>
      new Promise<string[]>(done => {
        const opening = indexedDB.open('Pendrel')
        opening.onsuccess = () => {
          const files = opening.result.transaction('files', 'readwrite').objectStore('files')
          for (const id of more) files.put({ id, data: new Blob([id]), meta: { name: id }, savedAt: 1 })
          const keys = files.getAllKeys()
          keys.onsuccess = () => done(keys.result as string[])
          opening.result.close()
        }
      }),
    more,
  )

const card = (page: Page, name: string) => page.getByRole('article', { name, exact: true })
const kind = (page: Page) => page.locator('.thread-kind-badge').first()

const deviceActions = {
  async deletes(page: Page, title: string) {
    await card(page, title).getByRole('button', { name: 'Arquivar ou excluir' }).click()
    await card(page, title).getByRole('button', { name: 'Excluir permanentemente' }).click()
    await page.getByRole('dialog').getByRole('button', { name: 'Excluir' }).click()
  },
  async writes(page: Page, title: string) {
    await openThread(page, title)
    await send(page, `${title}, ${page === desk ? 'da mesa' : 'do telefone'}`)
    await waitForReply(page)
    await goToGrid(page)
  },
  async hides(page: Page, title: string) {
    await openThread(page, title)
    await kind(page).click()
    const endsLink = page.getByRole('button', { name: 'Encerrar link' })
    const isPrivate = kind(page).getByText('Modo Cofre')
    await endsLink.or(isPrivate).waitFor()
    if (await endsLink.count()) await endsLink.click()
    await isPrivate.waitFor()
    await goToGrid(page)
  },
}
type DeviceAction = keyof typeof deviceActions

/**
 * What remains of a synced thread with a file on each device, a knowledge base and a public link, after the phone (offline) and
 * the desk each did something to it. S: the synced thread, V: a Vault thread, F: the device's file. The order doesn't matter.
 */
const expectedOutcomes: [
  phone: DeviceAction,
  desk: DeviceAction,
  onPhone: string,
  onDesk: string,
  atService: string,
][] = [
  ['deletes', 'deletes', '', '', ''],
  ['deletes', 'writes', 'S F', 'S F', 'base link'],
  ['deletes', 'hides', '', 'V F', ''],
  // The deletion ended the public link at once. Everything else waited for the phone's changes.
  ['writes', 'deletes', 'S F', 'S F', 'base'],
  ['writes', 'writes', 'S F', 'S F', 'base link'],
  ['writes', 'hides', 'S F', 'V F', 'base'],
  ['hides', 'deletes', 'V F', '', ''],
  ['hides', 'writes', 'V F', 'S F', 'base'],
  ['hides', 'hides', 'V F', 'V F', 'base'],
]

const cases = (['phone', 'desk'] as const).flatMap((first, round) =>
  expectedOutcomes.map(([onPhone, onDesk, ...left], row) => ({
    title: `phone ${onPhone}, desk ${onDesk}, ${first} first`,
    first,
    onPhone,
    onDesk,
    left,
    id: 1000 + 100 * round + row,
    link: '',
  })),
)
type Case = (typeof cases)[number]

/** Creates a thread that both devices have used. */
const begin = async (testCase: Case) => {
  const { id, title } = testCase
  const content = Buffer.from(`A piscina ${id} é aquecida aos sábados.`).toString('base64')
  await (await ask(uploadDocument.path, { scope: 'thread', threadId: id, filename: 'regras.txt', content })).text()
  const published = { threadId: `${id}`, title, desc: '', updatedAt: '', messages: [], renovar: false, token: null }
  testCase.link = (await (await ask(publishThread.path, published)).json()).token
  const now = Date.now()
  const thread = {
    bornId: id,
    title,
    kind: 'sync',
    publicToken: testCase.link,
    updatedTs: now,
    sentTs: now,
    messages: [{ mid: `m${id}`, role: 'user', content: 'Vamos à piscina?', ts: now }],
    attachments: ['phone', 'desk'].map(device => ({
      name: device,
      type: 'image/png',
      fid: `fid#${device}`,
      storageId: `${device} ${id}`,
    })),
  }
  await ask(`/users/${uid}.json?auth=${token}`, { [`threads/vx_${id}`]: thread, [`versions/vx_${id}`]: now }, 'PATCH')
}

const inCloud = async (text: string) =>
  (await (await fetch(`${velmora.url}/users/${uid}/threads.json?auth=${token}`)).text()).includes(text)

const leftOn = async (page: Page, { id, title }: Case, files: string[]) => {
  const isThere = await card(page, title).count()
  const device = page === desk ? 'desk' : 'phone'
  const isPrivate = isThere && (await card(page, title).getByTitle('Modo Cofre').count())
  return [isThere ? (isPrivate ? 'V' : 'S') : '', files.includes(`${device} ${id}`) ? 'F' : '']
    .filter(Boolean)
    .join(' ')
}

const leftAtService = async ({ id, link }: Case) => {
  const status = await (await ask(knowledgeStatus.path, { scope: 'thread', threadId: id })).json()
  const { ok } = await ask(readPublicThread.path, { token: link })
  return [status.meta?.docs.length ? 'base' : '', ok ? 'link' : ''].filter(Boolean).join(' ')
}

test('when two devices delete a thread, write in it or make it private, nothing is lost that one of them still needs', async () => {
  // In groups of six, since the service limits an account's simultaneous uploads.
  for (let at = 0; at < cases.length; at += 6) await Promise.all(cases.slice(at, at + 6).map(begin))
  for (const page of [desk, phone]) {
    await filesOn(
      page,
      cases.map(({ id }) => `${page === desk ? 'desk' : 'phone'} ${id}`),
    )
    await expect.poll(() => page.getByRole('article').count()).toBe(cases.length)
  }
  const act = async (page: Page, list: Case[]) => {
    for (const one of list) await deviceActions[page === desk ? one.onDesk : one.onPhone](page, one.title)
  }
  await phone.context().setOffline(true)
  await act(
    phone,
    cases.filter(({ first }) => first === 'phone'),
  )
  await act(desk, cases)
  await act(
    phone,
    cases.filter(({ first }) => first === 'desk'),
  )
  await phone.context().setOffline(false)

  const readLeftovers = async () => {
    const [phoneFiles, deskFiles] = [await filesOn(phone), await filesOn(desk)]
    const leftoversOf = async (one: Case) => {
      const found = [await leftOn(phone, one, phoneFiles), await leftOn(desk, one, deskFiles), await leftAtService(one)]
      return [one.title, found]
    }
    return Object.fromEntries(await Promise.all(cases.map(leftoversOf)))
  }
  const expected = Object.fromEntries(cases.map(({ title, left }) => [title, left]))
  await vi.waitFor(async () => expect(await readLeftovers()).toEqual(expected), { timeout: 30_000, interval: 500 })

  // If both devices keep the synced thread, they show the same messages.
  for (const { title, left } of cases.filter(({ left: [a, b] }) => a[0] === 'S' && b[0] === 'S')) {
    const texts = await Promise.all(
      [phone, desk].map(async page => {
        await openThread(page, title)
        return conversation(page).innerText()
      }),
    )
    expect(texts[0], left.join()).toBe(texts[1])
  }
  await Promise.all([phone, desk].map(goToGrid))
  expect(await readLeftovers()).toEqual(expected)
})

test('a thread made private on one device stays synced on the other until it is made private there too, and keeps its files', async () => {
  await newThread(phone, 'Fotos')
  await dropFiles(conversation(phone), [{ name: 'foto.txt', bytes: Buffer.from('Uma praia') }])
  await phone.getByRole('listitem').filter({ hasText: 'foto.txt' }).getByText('palavras').waitFor()
  await goToGrid(phone)
  await deviceActions.hides(desk, 'Fotos')
  await desk.getByText('O que já foi sincronizado continua na sua conta').waitFor()
  const isKept = async () => (await filesOn(phone)).some(key => key.endsWith('foto.txt'))
  await deviceActions.hides(phone, 'Fotos')
  await expect.poll(() => inCloud('Uma praia')).toBe(false)
  for (const page of [desk, phone]) expect(await card(page, 'Fotos').count()).toBe(1)
  expect(await isKept()).toBe(true)

  // A file that can't be deleted now is deleted along with the next thread.
  await phone.evaluate(() => {
    const { delete: remove } = IDBObjectStore.prototype
    IDBObjectStore.prototype.delete = function (key) {
      if (this.name !== 'files') return remove.call(this, key)
      IDBObjectStore.prototype.delete = remove
      throw new Error('cheio')
    }
  })
  const refused = phone.waitForEvent('console', message => message.text().includes('Restou algo'))
  await deviceActions.deletes(phone, 'Fotos')
  await refused
  await newThread(phone, 'Outra')
  await goToGrid(phone)
  await deviceActions.deletes(phone, 'Outra')
  await expect.poll(isKept).toBe(false)
})

test('deleting a private thread tells that its synced copy was changed elsewhere and stays', async () => {
  await newThread(phone, 'Diário')
  await send(phone, 'Choveu?')
  await waitForReply(phone)
  await goToGrid(phone)
  await card(desk, 'Diário').waitFor()
  await deviceActions.hides(phone, 'Diário')
  await deviceActions.writes(desk, 'Diário')
  await expect.poll(() => inCloud('Diário, da mesa')).toBe(true)
  await deviceActions.deletes(phone, 'Diário')
  await phone.getByText('A cópia sincronizada de "Diário" mudou em outro aparelho').waitFor()
  await openThread(phone, 'Diário')
  await conversation(phone).getByText('Diário, da mesa').waitFor()
})

test('after deleting a private thread and signing out at once, nothing of it is left on the device', async () => {
  await newThread(phone, 'Segredo', 'Modo Cofre')
  await goToGrid(phone)
  // The list of titles for the next start.
  await expect.poll(() => isStored(phone, /^\[.*Segredo/), { timeout: 15_000 }).toBe(true)
  await deviceActions.deletes(phone, 'Segredo')
  await signOut(phone)
  await expect.poll(() => isStored(phone, 'Segredo')).toBe(false)
})
