import { spawnSync } from 'node:child_process'
import { appendFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { conversation, goToGrid, newThread, openThread, send, useOwnServer, waitForReply } from './conversation'
import { ana, atTheEnd, newDevice, signIn, signInNewAccount, startVelmora, temporaryFolder } from './kit'
import { says, startScriptedApi } from './scripted-api'

/** Writes more than the browser believes to have space for, since only then does it check the new quota. */
const exceedQuota = (page: Page) =>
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

/** The number of records in local storage that the database couldn't take yet. */
const strays = (page: Page) =>
  page.evaluate(() => Object.keys(localStorage).filter(key => key.startsWith('pendrel-')).length)

/** Starts a service and a device whose quota and clock the test controls. With `disk`, its browser stores everything there. */
const begin = async (disk?: string) => {
  const api = await startScriptedApi()
  const velmora = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_TESTE: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a'] }),
  })
  const device = await newDevice({}, disk)
  await device.clock.install()
  const page = await device.newPage()
  const browser = await device.newCDPSession(page)
  const { origin } = new URL(velmora.url)
  /** Sets the page's storage quota, in bytes. */
  const setQuota = (quotaSize: number) => browser.send('Storage.overrideQuotaForOrigin', { origin, quotaSize })
  const fillUp = async () => {
    await setQuota(1)
    await exceedQuota(page)
  }
  if (!disk) await setQuota(8_000_000)
  await signInNewAccount(page, velmora.url, ana, velmora.invite)
  return { api, velmora, device, page, fillUp, setQuota }
}

/** Mounts a disk that the test can fill completely; undefined without the permission to mount. */
const newDisk = () => {
  const folder = temporaryFolder()
  if (spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=64m', 'velmora', folder]).status !== 0) return
  atTheEnd(() => spawnSync('umount', ['--lazy', folder]))
  const filler = join(folder, 'filler')
  const fill = () => {
    for (const size of [1_000_000, 1000, 1]) {
      try {
        for (;;) appendFileSync(filler, Buffer.alloc(size))
      } catch {
        // The disk has no space left for a piece of this size.
      }
    }
  }
  let filling: ReturnType<typeof setInterval> | undefined
  const makeRoom = () => {
    clearInterval(filling)
    rmSync(filler, { force: true })
  }
  atTheEnd(makeRoom)
  return {
    folder,
    fillUp() {
      fill()
      // Fills it again and again, since the browser frees space when it cleans up.
      filling = setInterval(fill, 20)
    },
    makeRoom,
  }
}

test('a full device stays usable, and moves its data into the database once there is space', async () => {
  const { api, page, fillUp, setQuota } = await begin()
  await newThread(page, 'Diário', 'Modo Cofre')
  await newThread(page, 'Viagem')
  await fillUp()

  const notice = page.getByRole('alert').getByText('Este aparelho está sem espaço')
  const reads = (text: string) => conversation(page).getByText(text).waitFor()
  api.answer = says('Leve um casaco.')
  await send(page, 'O que levo?')
  await waitForReply(page)
  await notice.waitFor()
  await openThread(page, 'Diário')
  await send(page, 'Só meu')
  await expect.poll(() => strays(page)).toBeGreaterThan(1)

  // A browser may lose only this key, and the page then looks like a new installation.
  await page.evaluate(() => localStorage.removeItem('velmora-install'))
  await page.reload()
  await reads('Só meu')
  await openThread(page, 'Viagem')
  await reads('Leve um casaco.')
  await notice.waitFor()

  await setQuota(8_000_000)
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

test('two windows of a full device send each thread only once, with its latest title', async () => {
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
    // At this time both windows would send the thread.
    await Promise.all([title.press('Enter'), ...[page, other].map(one => one.clock.runFor(1500))])
    await phone
      .getByRole('article', { name: `${name}!`, exact: true })
      .first()
      .waitFor()
  }
  const titles = () => phone.getByRole('article').evaluateAll(cards => cards.map(card => card.ariaLabel))
  await expect.poll(titles).toEqual([...names.map(name => `${name}!`).toReversed(), 'Antes'])
})

test('a device with a full disk stays usable, and moves its data into the database once there is space', async ({
  skip,
  task,
}) => {
  const disk = newDisk()
  if (!disk) {
    task.meta.missing = 'a full disk (only root may mount one)'
    skip()
  }
  const { api, velmora, device, page } = await begin(join(disk!.folder, 'profile'))
  const phone = await (await newDevice()).newPage()
  await signIn(phone, velmora.url, ana)
  const own = await startScriptedApi(['llama-casa'])
  await useOwnServer(page, own)

  const reads = (text: string, on = page) => conversation(on).getByText(text).waitFor()
  const newProject = async (name: string) => {
    await page.getByRole('button', { name: 'Novo projeto' }).click()
    await page.getByLabel('Nome do projeto').fill(name)
    await page.getByLabel('Nome do projeto').press('Enter')
  }
  const talk = async (title: string, from: number, to: number) => {
    await openThread(page, title)
    for (let at = from; at <= to; at++) {
      api.answer = says(`Resposta ${at} de ${title}`)
      own.answer = api.answer
      await send(page, `Pergunta ${at}`)
      await waitForReply(page)
    }
  }
  /** Waits until the thread shows all questions and answers in order. */
  const holds = (on: Page, title: string, count: number) =>
    expect
      .poll(() => conversation(on).innerText())
      .toMatch(
        new RegExp(
          Array.from({ length: count }, (_, at) => `Pergunta ${at + 1}[^]*Resposta ${at + 1} de ${title}`).join('[^]*'),
        ),
      )

  await newProject('Casa')
  await newThread(page, 'Engano', 'Modo Cofre')
  await newThread(page, 'Diário', 'Modo Cofre')
  const other = await device.newPage()
  await other.goto(velmora.url)
  await newThread(page, 'Compras')
  await newThread(page, 'Viagem')
  await talk('Diário', 1, 1)
  await talk('Viagem', 1, 1)
  await openThread(other, 'Diário')

  disk!.fillUp()
  await talk('Diário', 2, 4)
  await holds(other, 'Diário', 4)
  await talk('Viagem', 2, 4)
  await page.getByRole('alert').getByText('Este aparelho está sem espaço').waitFor()
  await newProject('Obra')
  await goToGrid(page)
  const engano = page.getByRole('article', { name: 'Engano' })
  await engano.hover()
  await engano.getByTitle('Arquivar ou excluir').click()
  await engano.getByRole('button', { name: /Excluir/ }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Excluir' }).click()
  await openThread(phone, 'Viagem')
  await holds(phone, 'Viagem', 4)
  await openThread(phone, 'Compras')
  api.answer = says('Pão e leite.')
  await send(phone, 'O que falta?')
  await openThread(page, 'Compras')
  await reads('Pão e leite.')

  // A new window has to wait, since the browser can't open its database without space.
  await other.reload()
  await other.getByText('Este aparelho está sem espaço até para abrir suas conversas').waitFor()
  disk!.makeRoom()
  for (const one of [page, other]) await one.clock.runFor(20_000)
  await expect.poll(() => strays(page)).toBe(0)
  await page.reload()
  await reads('Pão e leite.')
  await openThread(page, 'Diário')
  await holds(page, 'Diário', 4)
  await openThread(page, 'Viagem')
  await holds(page, 'Viagem', 4)
  await goToGrid(page)
  expect(await page.getByRole('article').evaluateAll(cards => cards.map(card => card.ariaLabel).sort())).toEqual([
    'Compras',
    'Diário',
    'Viagem',
  ])
  for (const name of ['Casa', 'Obra']) await page.getByRole('navigation').getByText(name).waitFor()
})
