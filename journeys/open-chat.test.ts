import { expect, test } from 'vitest'
import { conversation, goToGrid, newThread, openThread, promptBox, send, waitForReply } from './conversation'
import { ana, newDevice, signInNewAccount, startVelmora, temporaryFolder } from './kit'

test.each([
  ['a computer', {}],
  ['a phone', { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true }],
])('on %s, the chat of the start screen becomes a thread with its first prompt', async (_, device) => {
  const service = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  const page = await (await newDevice(device)).newPage()
  await signInNewAccount(page, service.url, ana, service.invite)
  const isPhone = 'isMobile' in device
  const show = async () => isPhone && (await page.getByRole('button', { name: 'Chat aberto' }).click())
  const reads = (text: string) => conversation(page).getByText(text, { exact: true }).first().waitFor()

  // Text in the start screen's prompt box is kept while the person opens another thread.
  await show()
  await promptBox(page).fill('Viagem para o Jalapão')
  if (isPhone) await page.keyboard.press('Escape')
  await newThread(page, 'Outro assunto')
  await expect.poll(() => promptBox(page).inputValue()).toBe('')
  await goToGrid(page)
  await show()
  await expect.poll(() => promptBox(page).inputValue()).toBe('Viagem para o Jalapão')

  await promptBox(page).press('Enter')
  await reads('Viagem para o Jalapão')
  await waitForReply(page)
  await page.getByRole('button', { name: 'Abrir thread' }).click()
  await page.getByRole('button', { name: 'Nova resposta' }).waitFor()
  await send(page, 'E em agosto')
  await waitForReply(page)

  // The start screen continues the thread until the person starts a new one.
  await goToGrid(page)
  await show()
  await reads('E em agosto')
  await page.getByRole('button', { name: 'Nova conversa' }).click()
  const isNew = () => page.getByText('Comece uma conversa — a thread é criada ao enviar.').waitFor()
  await isNew()

  // Files alone create a thread. Discarding them deletes it, but keeps the typed text.
  const choosing = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: 'Ou selecione arquivos' }).click()
  await (await choosing).setFiles({ name: 'mapa.txt', mimeType: 'text/plain', buffer: Buffer.from('Norte') })
  await promptBox(page).fill('Onde fica?')
  await page.getByRole('button', { name: 'Nova conversa' }).click()
  await page.getByRole('dialog').filter({ hasText: 'mapa.txt' }).getByRole('button', { name: 'Descartar' }).click()
  await isNew()
  await expect.poll(() => promptBox(page).inputValue()).toBe('Onde fica?')
  await expect.poll(() => page.getByLabel('Nova Thread', { exact: true }).count()).toBe(0)
  if (isPhone) await page.keyboard.press('Escape')
  await openThread(page, 'Viagem para o Jalapão')
  await reads('E em agosto')
})
