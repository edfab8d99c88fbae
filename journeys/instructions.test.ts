import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { beforeAll, expect } from 'vitest'
import { startFakeVendors } from '../service/tasks/fake-vendors'
import { newThread, send, waitForReply } from './conversation'
import { ana, newDevice, newTestSequence, signInNewAccount, startVelmora, temporaryFolder } from './kit'
import { type ScriptedApi, says, startScriptedApi } from './scripted-api'

const test = newTestSequence()

const vendors = await startFakeVendors({
  'api.trello.com/1/members/me': { id: 'm1', fullName: 'Equipe', username: 'equipe' },
})

let api: ScriptedApi
let page: Page

beforeAll(async () => {
  api = await startScriptedApi()
  const velmora = await startVelmora({ VELMORA_DATA: temporaryFolder(), TASK_TOOLS_URL: vendors.url })
  page = await (await newDevice()).newPage()
  await signInNewAccount(page, velmora.url, ana, velmora.invite)
})

const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
const title = () => page.getByRole('heading', { name: 'Administração' })
const openConsole = async (tab: string, part?: string) => {
  if (!(await title().count())) await press('Admin')
  await press(tab)
  if (part) await press(part)
}
const box = () => page.getByLabel('Instruções', { exact: true })
const always = () => page.getByLabel('Enviar estas instruções em todas as mensagens')

/** Asks a question, and returns the messages that the model got with it. */
const sentWith = async (question: string) => {
  await press('Voltar ao app')
  await title().waitFor({ state: 'detached' })
  await newThread(page, question)
  await send(page, question)
  await page.getByText(`Você disse: ${question}`).waitFor()
  await waitForReply(page)
  return JSON.stringify(api.requests.find(asked => asked.question === question)!.body.messages)
}

test('a SuperAdmin adds an API for everybody and chooses the default model', async () => {
  await openConsole('Plataforma', 'IA & APIs')
  await press('Adicionar API')
  await page.getByLabel('Fornecedor').selectOption('Outro (endpoint próprio)')
  await page.getByLabel('ID (curto').fill('casa')
  await page.getByLabel('Endpoint (URL completa)').fill(`${api.url}/v1/chat/completions`)
  await press('Testar chave e buscar modelos')
  await page.getByText('Chave válida — 2 modelo(s) encontrado(s).').waitFor()
  await press('Salvar LLM')
  await page.getByRole('listitem').filter({ hasText: 'casa · chat · modelo-a, modelo-b' }).waitFor()
  await page.getByLabel('IA: Modo Texto').selectOption('casa')
  const saved = page.waitForResponse(answer => !!answer.request().postData()?.includes('modelo-b'))
  await page.getByLabel('Modelo: Modo Texto').selectOption('modelo-b')
  await saved
  await page.getByText('Salvo.').waitFor()
  await page.reload()
  await expect.poll(() => page.getByLabel('Modelo: Modo Texto').inputValue()).toBe('modelo-b')
})

test('in Code mode, the prompt box names the model for code, which answers there whatever is selected', async () => {
  await page.getByLabel('IA: Modo Código').selectOption('casa')
  const saved = page.waitForResponse(answer => !!answer.request().postData()?.includes('modelo-a'))
  await page.getByLabel('Modelo: Modo Código').selectOption('modelo-a')
  await saved
  await press('Voltar ao app')
  await newThread(page, 'Programa')
  const chip = page.getByTitle(/^Configurações da IA/)
  const answersTo = async (question: string) => {
    await send(page, question)
    await page.getByText(`Você disse: ${question}`).waitFor()
    await waitForReply(page)
    return api.requests.find(asked => asked.question === question)!.body.model
  }
  await chip.getByText('modelo-b').waitFor()
  await chip.click()
  await page.getByRole('combobox', { name: 'Modo' }).selectOption('codigo')
  await chip.getByText('modelo-a').waitFor()
  expect(await answersTo('Ordene')).toBe('modelo-a')
  await chip.click()
  await page.getByRole('option', { name: 'modelo-b' }).click()
  expect(await answersTo('Inverta')).toBe('modelo-a')
  expect(await chip.textContent()).toContain('modelo-a')
})

test('saved instructions are sent with the next request while they are switched on', async () => {
  const text = 'Cite a norma ABNT quando fizer sentido.'
  await openConsole('Plataforma', 'Instruções & apps')
  await box().fill(text)
  await press('Salvar instruções')
  await page.getByText('Salvo, mas desativado — não vai nas mensagens.').waitFor()
  expect(await sentWith('Primeira')).not.toContain(text)

  await openConsole('Plataforma', 'Instruções & apps')
  await always().check()
  await press('Salvar instruções')
  await page.getByText(`Salvo e ATIVO (${text.length} caracteres).`).waitFor()
  expect(await sentWith('Segunda')).toContain(text)
})

test('a change by another admin is shown before it is replaced', async () => {
  await openConsole('Plataforma', 'Instruções & apps')
  await expect.poll(() => box().inputValue()).toContain('ABNT')
  const other = await page.context().newPage()
  await other.goto(page.url())
  await other.getByRole('button', { name: 'Admin', exact: true }).click()
  await other.getByRole('button', { name: 'Plataforma', exact: true }).click()
  await other.getByRole('button', { name: 'Instruções & apps', exact: true }).click()
  await other.getByLabel('Instruções', { exact: true }).fill('Nunca cite preços.')
  await other.getByRole('button', { name: 'Salvar instruções' }).click()
  await other.getByText('Salvo e ATIVO').waitFor()
  await other.close()

  await box().fill('Cite a norma ABNT.')
  await press('Salvar instruções')
  const question = page.getByRole('dialog').filter({ hasText: 'Nunca cite preços.' })
  await question.getByRole('button', { name: 'Cancelar' }).click()
  await page.getByText('Ainda não salvo.').waitFor()
  expect(await box().inputValue()).toBe('Cite a norma ABNT.')
  await press('Salvar instruções')
  await question.getByRole('button', { name: 'Substituir pelo meu' }).click()
  await page.getByText('Salvo e ATIVO (18 caracteres).').waitFor()
  await press('Voltar ao app')
})

test('drafting an organisation’s instructions fills the box without saving', async () => {
  await openConsole('Organização')
  await page.getByLabel('Nome da empresa').fill('Pontes Firmes')
  await press('Criar empresa')
  await page.getByText('Pontes Firmes').first().waitFor()
  const choose = async () => {
    await openConsole('Plataforma', 'Instruções & apps')
    await page.getByLabel('O que você está editando').selectOption('Empresa: Pontes Firmes')
    await page.getByText('Ver o que sua empresa herda da plataforma').waitFor()
  }
  await choose()
  await page.getByLabel('Setor (em poucas palavras)').fill('engenharia civil')
  api.answer = says('- Use as unidades do SI.')
  await press('Gerar rascunho das instruções')
  await page.getByText('Rascunho pronto (não consegui ler o site').waitFor()
  expect(await box().inputValue()).toBe('- Use as unidades do SI.')
  expect(JSON.stringify(api.requests.at(-1)!.body.messages)).toContain('engenharia civil')
  await page.reload()
  await title().waitFor()
  await choose()
  expect(await box().inputValue()).toBe('')

  // Another admin changes the profile at the same time.
  const other = await page.context().newPage()
  await other.goto(page.url())
  for (const name of ['Admin', 'Plataforma', 'Instruções & apps']) {
    await other.getByRole('button', { name, exact: true }).click()
  }
  await other.getByLabel('O que você está editando').selectOption('Empresa: Pontes Firmes')
  const sector = (where: Page) => where.getByLabel('Setor (em poucas palavras)')
  const site = (where: Page) => where.getByLabel('Site')
  const save = async (where: Page) => {
    await where.getByRole('button', { name: 'Salvar perfil' }).click()
    await where.getByText('Perfil salvo.').waitFor()
  }
  await sector(other).fill('pontes')
  await save(other)
  await site(page).fill('pontes.example')
  await save(page)
  expect(await sector(page).inputValue()).toBe('pontes')
  await site(other).fill('firmes.example')
  await other.getByRole('button', { name: 'Salvar perfil' }).click()
  await other.getByRole('dialog').getByText('pontes.example').waitFor()
  await other.close()
})

test('a project tool can be connected for an organisation and disconnected', async () => {
  const row = page.getByRole('row', { name: /^Pontes Firmes/ })
  await row.getByRole('button', { name: 'Conectar' }).click()
  const dialog = page.getByRole('dialog').first()
  await dialog.getByLabel('API key do Trello').fill('chave')
  await press('Salvar conexão')
  await dialog.getByText('Preencha todos os campos.').waitFor()
  await dialog.getByLabel('Token', { exact: true }).fill('senha')
  await press('Salvar conexão')
  await row.getByText('@equipe').waitFor()
  await row.getByRole('button', { name: 'Reconfigurar' }).click()
  await dialog.getByText('Conectada como @equipe.').waitFor()
  await press('Desconectar')
  await press('Remover')
  await row.getByText('sem conexão').waitFor()
})

test('on a slow network the console keeps typed text, and a double click acts once', async () => {
  const limit = page.getByLabel('Mensagens por dia:')
  await openConsole('Plataforma', 'Acesso & limites')
  await limit.waitFor()
  await press('Busca')
  await page.route('**/admin/**', async route => {
    await wait(400)
    await route.continue()
  })
  const answer = page.waitForResponse(/admin\/settings/)
  await press('Acesso & limites')
  await limit.fill('250')
  await limit.hover()
  await page.mouse.wheel(0, 100)
  await answer

  await press('Organização')
  await page.getByLabel('Nome da empresa').fill('Rio Claro')
  await page.getByRole('button', { name: 'Criar empresa' }).dblclick()
  await page.getByLabel('Nome da empresa').fill('Rio Verde')
  const company = page.getByRole('button', { name: /^Rio Claro/ })
  await company.click()
  expect(await page.getByLabel('Nome da empresa').inputValue()).toBe('Rio Verde')
  await press('Integrações')
  const saving = page.waitForResponse(/org-set-features/)
  await press('Salvar integrações')
  await company.click()
  await (await saving).finished()
  await wait(100)
  await page.getByText('Membros de Rio Claro').waitFor()
  await press('MCP')
  const distribute = page.getByRole('button', { name: 'Distribuir', exact: true })
  await distribute.first().click()
  await distribute.last().click()
  await expect.poll(() => page.getByText('distribuindo').count()).toBe(2)

  await press('Organização')
  await expect.poll(() => page.getByText('Rio Claro').count()).toBe(1)

  await press('Perfis e cotas')
  const quota = page.getByLabel('msgs/dia').first()
  await quota.waitFor()
  await press('Empresas')
  const profiles = page.waitForResponse(/org-role-get/)
  await press('Perfis e cotas')
  await quota.fill('9')
  await (await profiles).finished()
  await wait(100)
  await page.keyboard.type('0')
  expect(await quota.inputValue()).toBe('90')

  await openConsole('Plataforma', 'Acesso & limites')
  expect(await limit.inputValue()).toBe('250')
  await page.unrouteAll({ behavior: 'wait' })
})
