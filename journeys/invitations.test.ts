import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { readSettings } from '../service/settings'
import { startService } from '../service/start'
import { startFakeVendors } from '../service/tasks/fake-vendors'
import { newThread, openThread } from './conversation'
import {
  ana,
  atTheEnd,
  bruno,
  makeAccount,
  newDevice,
  newTestSequence,
  signInNewAccount,
  submitSignUp,
  temporaryFolder,
} from './kit'

const test = newTestSequence()

const vendors = await startFakeVendors({ 'POST hooks.slack.com/services/T': 'ok' })
const settings = readSettings({
  VELMORA_DATA: temporaryFolder(),
  PORT: '0',
  OLLAMA_HOST: '127.0.0.1:1',
  TASK_TOOLS_URL: vendors.url,
})
const service = await startService(settings, 'dist/page')
atTheEnd(() => service.close())

const startRoom = async (page: Page) => {
  await page.getByRole('button', { name: 'Co-Op: colaborar nesta thread' }).click()
  await page.getByRole('button', { name: 'Iniciar nova sessão CO-OP' }).click()
}

test('a colleague can be invited to a room with one click, and joins with another', async () => {
  await service.backend.live.update({ 'invites/ACME': { active: true, role: 'member', orgId: 'acme' } })
  // Somebody who is locked out can't be invited.
  await makeAccount(service.url, { ...ana, email: 'antiga@exemplo.com' }, 'ACME')
  await service.backend.store.execute('insert into disabled_members select uid from members')
  const host = await (await newDevice()).newPage()
  const colleague = await (await newDevice()).newPage()
  await signInNewAccount(host, service.url, ana, 'ACME')
  await signInNewAccount(colleague, service.url, bruno, 'ACME')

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

test('signing up with a code for another address shows why it was refused', async () => {
  const invite = { active: true, role: 'member', orgId: 'acme', email: ana.email }
  await service.backend.live.update({ 'invites/DA-ANA': invite })
  const page = await (await newDevice()).newPage()
  await page.goto(service.url)
  await submitSignUp(page, { ...bruno, email: 'caio@exemplo.com' }, 'DA-ANA')
  await page.getByRole('dialog', { name: 'Este convite é de outro e-mail.' }).waitFor()
})

test("an invitation goes into the team's channel once its webhook is known", async () => {
  const host = await (await newDevice()).newPage()
  await signInNewAccount(host, service.url, { ...ana, email: 'outra@exemplo.com' }, 'ACME')
  await newThread(host, 'Nomes')
  await startRoom(host)
  const dialog = host.getByRole('dialog')
  await dialog.getByRole('button', { name: 'Slack' }).click()
  await host.getByText('Nenhum webhook do Slack ainda.').waitFor()
  await dialog.getByRole('button', { name: 'Fechar' }).last().click()
  await host.getByRole('button', { name: 'Voltar', exact: true }).first().click()

  await host.getByRole('button', { name: 'Configurações' }).click()
  await host.getByRole('tab', { name: 'Integrações' }).click()
  await host.getByLabel('Webhook do canal: Slack').fill('https://hooks.slack.com/services/T')
  await host.getByLabel('Webhook do canal: Slack').press('Enter')
  await expect.poll(() => host.locator('#csBadge_slack').innerText()).toBe('Conectado')
  await dialog.getByRole('button', { name: 'Fechar' }).last().click()

  await openThread(host, 'Nomes')
  await host.getByRole('button', { name: 'Gerenciar sessão' }).click()
  await dialog.getByRole('button', { name: 'Slack' }).click()
  await host.getByText('Convite enviado.').waitFor()
  expect(vendors.requests[0].body.text).toMatch(/^Sessão CO-OP ativa no Velmora — "Nomes"\.\n.*\w{8}\n.*\?coop=\w{8}$/)
})
