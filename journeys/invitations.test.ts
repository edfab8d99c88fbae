import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { readSettings } from '../service/settings'
import { startService } from '../service/start'
import { newThread } from './conversation'
import { ana, atTheEnd, bruno, newDevice, signUp, temporaryFolder } from './kit'

const settings = readSettings({ VELMORA_DATA: temporaryFolder(), PORT: '0', OLLAMA_HOST: '127.0.0.1:1' })
const service = await startService(settings, 'dist/page')
atTheEnd(() => service.close())

const startRoom = async (page: Page) => {
  await page.getByRole('button', { name: 'Co-Op: colaborar nesta thread' }).click()
  await page.getByRole('button', { name: 'Iniciar nova sessão CO-OP' }).click()
}

test('a colleague is asked into a room with one click, and comes in with another', async () => {
  await service.backend.live.update({ 'invites/ACME': { active: true, role: 'member', orgId: 'acme' } })
  const host = await (await newDevice()).newPage()
  const colleague = await (await newDevice()).newPage()
  await signUp(host, service.url, ana, 'ACME')
  await signUp(colleague, service.url, bruno, 'ACME')

  await newThread(host, 'Orçamento')
  await startRoom(host)
  await host.getByLabel('Convidar para a sessão: Bruno Melo').click()
  await host.getByText('Convite enviado. Seu colega vai receber um aviso para entrar.').waitFor()
  const card = colleague.locator('.coop-invite-card')
  await expect
    .poll(() => card.innerText())
    .toMatch(/Ana Prado convidou você para uma sessão CO-OP “Orçamento” \(\w{8}\)\./)
  await card.getByRole('button', { name: 'Entrar na sala' }).click()
  await colleague.getByText('Você entrou na sala').waitFor()
  await host.getByText('Todos os colegas já estão na sessão.').waitFor()
  await colleague.reload()
  await colleague
    .getByLabel('Digite seu prompt...')
    .or(colleague.getByLabel(/^Sessão CO-OP/))
    .first()
    .waitFor()
  expect(await card.count()).toBe(0)
})
