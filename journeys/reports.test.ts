import { expect, test } from 'vitest'
import { ana, bruno, newDevice, signInNewAccount, startVelmora, temporaryFolder } from './kit'

test('a person reports an error with a picture, and a SuperAdmin reads, resolves and deletes the report', async () => {
  const velmora = await startVelmora({ VELMORA_DATA: temporaryFolder() })
  const admin = await (await newDevice()).newPage()
  await signInNewAccount(admin, velmora.url, ana, velmora.invite)
  const page = await (await newDevice()).newPage()
  await signInNewAccount(page, velmora.url, bruno, velmora.invite)

  const toast = page.locator('#coopToast')
  await page.getByRole('button', { name: 'Reportar um erro' }).click()
  await page.getByRole('button', { name: 'Enviar relatório' }).click()
  await expect.poll(() => toast.innerText()).toBe('Escreva uma mensagem ou anexe uma imagem.')
  await page.locator('#bugFile').setInputFiles({ name: 'a.png', mimeType: 'image/png', buffer: Buffer.from('nada') })
  await expect.poll(() => toast.innerText()).toBe('Falha ao enviar o relatório. Tente de novo.')

  await page.getByLabel('Reportar erro').getByRole('textbox').fill('O painel não abriu.\n\n<b>Duas vezes.</b>')
  await page
    .locator('#bugFile')
    .setInputFiles({ name: 'b.png', mimeType: 'image/png', buffer: await page.screenshot() })
  await page.locator('#bugPreview img').waitFor()
  await page.getByRole('button', { name: 'Enviar relatório' }).click()
  await expect.poll(() => toast.innerText()).toMatch(/^Enviado\./)

  const press = (name: string) => admin.getByRole('button', { name, exact: true }).click()
  for (const name of ['Admin', 'Plataforma', 'Bugs']) await press(name)
  const report = admin.locator('.bugs li')
  await expect.poll(() => report.innerText()).toContain('O painel não abriu.\n\n<b>Duas vezes.</b>')
  await press('Ver imagem')
  const picture = admin.locator('dialog img')
  const size = () => picture.evaluate((image: HTMLImageElement) => [image.naturalWidth, image.naturalHeight])
  await expect.poll(size).toEqual([1280, 800])
  await picture.click()

  const heading = admin.locator('.bugs header')
  await press(`Resolver: ${bruno.email}`)
  await expect.poll(() => heading.innerText()).toContain('1 · 0 aberto')
  await press(`Reabrir: ${bruno.email}`)
  await expect.poll(() => heading.innerText()).toContain('1 · 1 aberto')
  await press(`Excluir: ${bruno.email}`)
  await admin.locator('dialog').getByRole('button', { name: 'Excluir', exact: true }).click()
  await admin.getByText('Nenhum relatório ainda.').waitFor()
  await press('Painel')
  await press('Plataforma')
  await admin.getByText('Nenhum relatório ainda.').waitFor()
})
