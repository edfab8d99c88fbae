import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { conversation, goToGrid, newThread, openThread, promptBox, send, waitForReply } from './conversation'
import {
  ana,
  bruno,
  callService,
  goOffline,
  newDevice,
  type RunningService,
  signIn,
  signInNewAccount,
  startVelmora,
  temporaryFolder,
} from './kit'
import { type ScriptedApi, says, startScriptedApi } from './scripted-api'

let api: ScriptedApi
let service: RunningService
let host: Page
let guest: Page

beforeAll(async () => {
  api = await startScriptedApi()
  api.answer = asked => says(asked.question.includes('rios') ? 'Sobre rios.' : 'Sobre lagos.')(asked)
  service = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_UMA: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a'] }),
  })
  host = await (await newDevice()).newPage()
  guest = await (await newDevice()).newPage()
  await signInNewAccount(host, service.url, ana, service.invite)
})

/** Opens a room for the open thread, and returns its link. Its dialog stays open. */
const openRoom = async (page: Page) => {
  await page.getByRole('button', { name: 'Co-Op: colaborar nesta thread' }).click()
  await page.getByRole('button', { name: 'Iniciar nova sessão CO-OP' }).click()
  const field = page.locator('#shareInviteLinkInput')
  await expect.poll(() => field.inputValue()).toMatch(/coop=\w{8}$/)
  return field.inputValue()
}

/** Adds guests to a room, who are there or have left already. */
const addGuests = (code: string, count: number, online: boolean) =>
  Promise.all(
    Array.from({ length: count }, async () => {
      const signUp = new URL('/identitytoolkit.googleapis.com/v1/accounts:signUp', service.url)
      const { localId, idToken } = await callService(signUp, { returnSecureToken: true })
      const place = new URL(`/rooms/${code}/participants/u_${localId}.json?auth=${idToken}`, service.url)
      await callService(place, { name: 'Caio', color: '#000', guest: true, online }, '', 'PUT')
    }),
  )

const reads = (page: Page, text: string) => conversation(page).getByText(text).first().waitFor()

test('a guest joins by a link, asks while the host is online, and then creates an account', async () => {
  await newThread(host, 'Nomes')
  const link = await openRoom(host)
  await host.getByRole('button', { name: 'Fechar' }).last().click()

  await guest.goto(link)
  await guest.getByLabel('Seu nome').fill('Caio')
  await guest.getByLabel('Seu e-mail').fill('caio@exemplo.com')
  await guest.getByRole('button', { name: 'Entrar como convidado' }).click()
  await guest.getByText('Você está com acesso temporário de convidado').waitFor()
  await guest.getByText('Você entrou na sala').waitFor()
  // On a narrow screen the guest's reminder is above the messages.
  await guest.setViewportSize({ width: 390, height: 800 })
  const banner = guest.locator('.conversation .guest-banner')
  await banner.waitFor()
  const [reminder, messages] = [(await banner.boundingBox())!, (await conversation(guest).boundingBox())!]
  expect(messages.y).toBeGreaterThanOrEqual(reminder.y + reminder.height)
  await guest.setViewportSize({ width: 1440, height: 900 })
  await send(guest, 'rios')
  await reads(guest, 'Sobre rios.')
  await reads(host, 'Sobre rios.')
  await waitForReply(guest)

  // A guest's threads are only on this device, so none are waited for.
  await goToGrid(guest)
  await guest.getByRole('button', { name: 'Arquivados' }).click()
  await guest.getByText('Nada arquivado por aqui').waitFor()
  await guest.getByRole('navigation').getByRole('button', { name: 'Threads' }).first().click()
  await openThread(guest, 'Nomes')

  // After a reload the guest is recognised, and can't become host.
  await guest.reload()
  await guest.getByText('Você entrou na sala').waitFor()
  await reads(guest, 'Sobre rios.')
  await reads(guest, '→ Caio')
  await host.getByRole('button', { name: 'Gerenciar sessão' }).click()
  await host.getByText('(convidado)').waitFor()
  expect(await host.getByRole('button', { name: /^Passar a liderança/ }).count()).toBe(0)
  await host.getByRole('button', { name: 'Fechar' }).last().click()
  // People can only repeat their own prompts.
  await send(host, 'lagos')
  await reads(guest, 'Sobre lagos.')
  await waitForReply(host)
  const repeatButton = (answer: string) =>
    conversation(guest).locator('.line', { hasText: answer }).getByRole('button', { name: 'Nova resposta' })
  await expect.poll(() => repeatButton('Sobre rios.').count()).toBe(1)
  expect(await repeatButton('Sobre lagos.').count()).toBe(0)

  // A person whose account has no invitation is a guest too.
  const other = await (await newDevice()).newPage()
  await signInNewAccount(other, service.url, bruno, '')
  await other.getByRole('dialog').getByRole('button', { name: 'Cancelar' }).click()
  await other.goto(link)
  await reads(other, 'Sobre rios.')
  await host.getByRole('button', { name: 'Gerenciar sessão' }).click()
  await expect.poll(() => host.getByText('(convidado)').count()).toBe(2)
  await host.getByRole('button', { name: 'Fechar' }).last().click()
  await other.close()

  // The host may return soon, so the guest can go on reading without a dialog.
  await goOffline(host, () => guest.getByText('O anfitrião saiu da sala.').waitFor())
  await expect.poll(() => guest.locator('#promptInput').isDisabled()).toBe(true)
  expect(await guest.getByRole('dialog').count()).toBe(0)
  await host.context().setOffline(false)
  await expect.poll(() => promptBox(guest).isEnabled()).toBe(true)

  await guest.getByRole('button', { name: 'Criar minha conta' }).click()
  await host.getByRole('button', { name: 'Gerenciar sessão' }).click()
  await host.getByRole('button', { name: 'Sair da sessão' }).click()
  await host.getByRole('button', { name: 'Encerrar', exact: true }).click()
  await guest.getByText('O anfitrião encerrou a sessão CO-OP.').waitFor()
  await guest.getByLabel('Senha (mínimo 8 caracteres)').fill('senha do caio')
  await guest.getByLabel('Confirmar senha').fill('senha do caio')
  await guest.getByRole('dialog').getByRole('button', { name: 'Criar minha conta' }).click()
  await guest.getByText('Conta criada! Bem-vindo ao Velmora.').waitFor()
  await guest.getByRole('button', { name: 'Pular', exact: true }).click()
  await send(guest, 'lagos')
  await reads(guest, 'Sobre lagos.')

  const elsewhere = await (await newDevice()).newPage()
  await signIn(elsewhere, service.url, { name: 'Caio', email: 'caio@exemplo.com', password: 'senha do caio' })
  await elsewhere.getByLabel('Nomes', { exact: true }).getByTitle('Ana Prado').waitFor()
})

test('a guest can ask as long as the host who let them in is online, even after a change of host', async () => {
  const [first, member, visitor] = await Promise.all([1, 2, 3].map(async () => (await newDevice()).newPage()))
  await signIn(first, service.url, ana)
  const colleague = { name: 'Davi Lima', email: 'davi@exemplo.com', password: 'uma senha do davi' }
  await signInNewAccount(member, service.url, colleague, service.invite)
  await newThread(first, 'Mares')
  const link = await openRoom(first)
  await member.goto(link)
  await member.getByText('Você entrou na sala').waitFor()
  await visitor.goto(link)
  // Two people with the same name are numbered, also if one of them has typed a second space, which nobody sees.
  await visitor.getByLabel('Seu nome').fill('ANA  PRADO')
  await visitor.getByLabel('Seu e-mail').fill('eva@exemplo.com')
  await visitor.getByRole('button', { name: 'Entrar como convidado' }).click()
  await visitor.getByText('Você entrou na sala').waitFor()

  await first.getByRole('button', { name: 'Passar a liderança para Davi Lima' }).click()
  await first.getByRole('button', { name: 'Passar a liderança', exact: true }).click()
  await member.getByRole('button', { name: 'Aceitar' }).click()
  await visitor.getByText('Davi Lima agora é o anfitrião desta sessão.').waitFor()
  await send(visitor, 'rios')
  await reads(member, 'Sobre rios.')
  await reads(member, '→ ANA PRADO (2)')
  expect(api.requests.findLast(asked => asked.body.stream)!.question).toBe('[ANA  PRADO (2)] rios')
  await waitForReply(visitor)
  await first.getByRole('button', { name: 'Sair da sessão' }).click()
  await visitor.getByText('O anfitrião saiu da sala.').waitFor()

  // Guests can't sign in again, so they are asked before a sign-out costs them their threads.
  await visitor.locator('.person .face').click()
  await visitor.getByRole('button', { name: 'Sair', exact: true }).click()
  const question = visitor.getByRole('dialog').filter({ hasText: 'perde as threads' })
  await question.getByRole('button', { name: 'Cancelar' }).click()
  await reads(visitor, 'Sobre rios.')

  // On a shared computer, the next guest enters another room under their own name, without the threads of the last one.
  await newThread(first, 'Ilhas')
  await visitor.goto(await openRoom(first))
  await visitor.getByRole('button', { name: 'Sou outra pessoa' }).waitFor()
  // A phone may discard the page before the question is answered.
  await visitor.reload()
  await visitor.getByRole('button', { name: 'Sou outra pessoa' }).click()
  await visitor.getByLabel('Seu nome').fill('Rita')
  await visitor.getByLabel('Seu e-mail').fill('rita@exemplo.com')
  await visitor.getByRole('button', { name: 'Entrar como convidado' }).click()
  await visitor.getByText('Você entrou na sala').waitFor()
  await first.getByRole('listitem').filter({ hasText: 'Rita' }).waitFor()
  await goToGrid(visitor)
  await visitor.getByLabel('Ilhas', { exact: true }).waitFor()
  expect(await visitor.getByLabel('Mares', { exact: true }).count()).toBe(0)

  // A guest who is too early reloads the page until the host is there.
  await first.getByRole('button', { name: 'Sair da sessão' }).click()
  await first.getByRole('button', { name: 'Encerrar', exact: true }).click()
  await newThread(first, 'Lagoas')
  const early = await openRoom(first)
  await first.getByRole('button', { name: 'Sair da sessão' }).click()
  await first.getByText('Sessão encerrada.').waitFor()
  await visitor.goto(early)
  await visitor.getByRole('button', { name: 'Entrar na sala' }).click()
  await visitor.getByText('Sala não encontrada').waitFor()
  await first.getByRole('button', { name: 'Reabrir coop' }).click()
  await first.getByText('Sessão reaberta').waitFor()
  await visitor.reload()
  await visitor.getByText('Você entrou na sala').waitFor()

  // A reload keeps their place, even if others fill the room meanwhile.
  await addGuests(early.slice(-8), 5, true)
  await visitor.reload()
  await visitor.getByText('Você entrou na sala').waitFor()
})

test('however many guests have come and gone, the buttons of the room are in reach on a phone', async () => {
  const page = await (await newDevice()).newPage()
  await signIn(page, service.url, ana)
  await newThread(page, 'Feira')
  const code = (await openRoom(page)).slice(-8)
  await page.getByRole('button', { name: 'Fechar' }).last().click()
  await page.setViewportSize({ width: 390, height: 800 })
  await addGuests(code, 12, false)
  await page.locator('#coopPresenceBar').getByText('+7').waitFor()
  const { x, width } = (await page.getByRole('button', { name: 'Gerenciar sessão' }).boundingBox())!
  expect(x + width).toBeLessThanOrEqual(390)
})
