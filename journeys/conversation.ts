import type { Locator, Page } from 'playwright-core'
import { vi } from 'vitest'
import { nextFrame } from './kit'

/** Goes back to the grid, if a thread is open. */
export const goToGrid = async (page: Page) => {
  const back = page.getByRole('button', { name: 'Voltar', exact: true })
  await nextFrame(page)
  if (await back.count()) await back.first().click()
}

/** Creates a thread and leaves it open. */
export const newThread = async (page: Page, title: string, kind: 'Sincronizada' | 'Modo Cofre' = 'Sincronizada') => {
  await goToGrid(page)
  await page
    .getByRole('main')
    .getByRole('button', { name: /^(Nova|Criar minha primeira) thread$/ })
    .click()
  await page.getByRole('button', { name: new RegExp(`^${kind}`) }).click()
  const field = page.getByLabel('Título da thread')
  await field.fill(title)
  await field.press('Enter')
}

export const openThread = async (page: Page, title: string) => {
  await goToGrid(page)
  await page
    .getByLabel(title, { exact: true })
    .getByRole('button', { name: /^Abrir: / })
    .click()
}

export const promptBox = (page: Page) => page.getByLabel('Digite seu prompt...')

export const send = async (page: Page, text: string) => {
  await promptBox(page).fill(text)
  await promptBox(page).press('Enter')
}

/** The messages of the open thread. */
export const conversation = (page: Page) => page.locator('.messages')

/** Waits until the reply has ended: until then, a Stop button replaces "Enviar". */
export const waitForReply = async (page: Page) => {
  await nextFrame(page)
  await page.getByRole('button', { name: 'Enviar', exact: true }).waitFor()
}

/** Whether the page's database contains a text. */
export const isStored = (page: Page, text: string | RegExp) =>
  page.evaluate(
    sought =>
      new Promise<boolean>(done => {
        const opening = indexedDB.open('Pendrel')
        opening.onsuccess = () => {
          const records = opening.result.transaction('kv').objectStore('kv').getAll()
          records.onsuccess = () => {
            opening.result.close()
            done(
              records.result.some(({ value }) =>
                typeof sought === 'string' ? value.includes(sought) : sought.test(value),
              ),
            )
          }
        }
      }),
    text,
  )

/** Rates an answer. Retries, since only one star shows until the pointer is over the row, which may still move. */
export const rate = (answer: Locator, stars: number) =>
  vi.waitFor(
    async () => {
      await answer.hover()
      await answer.getByRole('button', { name: `Avaliar com ${stars} de 5` }).click({ timeout: 1000 })
    },
    { timeout: 30_000 },
  )

/** Sets the address of the person's own model server. */
export const useOwnServer = async (page: Page, { url, models }: { url: string; models: string[] }) => {
  await page.getByRole('button', { name: 'Configurações' }).click()
  await page.getByRole('tab', { name: 'Servidor local' }).click()
  await page.getByLabel('Endereço do servidor local').fill(url)
  await page.getByRole('button', { name: 'Testar conexão' }).last().click()
  await page.getByText(`Conectado! Modelos: ${models.join(', ')}`).waitFor()
  await page.getByRole('button', { name: 'Fechar' }).click()
}

export interface DroppedFile {
  name: string
  type?: string
  bytes: Buffer
}

/** Drops files on an element. */
export const dropFiles = async (target: Locator, files: DroppedFile[]) => {
  const encoded = files.map(({ name, type = '', bytes }) => ({ name, type, data: bytes.toString('base64') }))
  await target.evaluate((element, sent) => {
    const dataTransfer = new DataTransfer()
    for (const { name, type, data } of sent) {
      const bytes = Uint8Array.from(atob(data), character => character.charCodeAt(0))
      dataTransfer.items.add(new File([bytes], name, { type }))
    }
    for (const step of ['dragover', 'drop']) {
      element.dispatchEvent(new DragEvent(step, { dataTransfer, bubbles: true, cancelable: true }))
    }
  }, encoded)
}

/** Waits until the file shows in the prompt box, and all files are read. */
export const waitForFiles = async (page: Page, name: string) => {
  await page.getByRole('listitem').filter({ hasText: name }).waitFor()
  await vi.waitUntil(async () => !(await page.getByText('lendo...').count()), { timeout: 30_000 })
}
