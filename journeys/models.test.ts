import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeAll, expect } from 'vitest'
import {
  ana,
  newDevice,
  newGate,
  newTestSequence,
  type RunningService,
  signInNewAccount,
  startVelmora,
  temporaryFolder,
} from './kit'
import { type ScriptedApi, startScriptedApi } from './scripted-api'

const test = newTestSequence()

const KEY = 'sk-a-chave-secreta-da-ana'
const data = temporaryFolder()
let api: ScriptedApi
let velmora: RunningService
let page: Page
/** All responses of the service to the page. */
const answers: Promise<string>[] = []

beforeAll(async () => {
  api = await startScriptedApi()
  api.key = KEY
  velmora = await startVelmora({ VELMORA_DATA: data, MODEL_LIST_SECONDS: '1' })
  page = await (await newDevice()).newPage()
  page.on('response', response => answers.push(response.text().catch(() => '')))
  await signInNewAccount(page, velmora.url, ana, velmora.invite)
})

const openSettings = async (tab: string) => {
  await page.getByRole('button', { name: 'Configurações' }).click()
  await page.getByRole('tab', { name: tab, exact: true }).click()
}
const close = () => page.getByRole('button', { name: 'Fechar' }).last().click()
const probe = () => page.getByRole('button', { name: 'Testar chave e buscar modelos' }).click()
const showsResult = (text: string | RegExp) => page.locator('.api-test').getByText(text).waitFor()
const row = () => page.locator('.api').filter({ hasText: 'Modelos da Ana' })
const chip = () => page.locator('.ai-config > button')

test('a person can add an API: its test shows what is wrong, and its models join the selection', async () => {
  await openSettings('IA')
  await page.getByText('Nenhuma API cadastrada ainda.').waitFor()
  await page.getByRole('button', { name: 'Adicionar API' }).click()
  await probe()
  await showsResult('Escolha um fornecedor primeiro (ou preencha o endpoint em Opções avançadas).')
  await page.getByLabel('Fornecedor').selectOption('Outro (endpoint próprio)')
  await page.getByLabel('ID', { exact: true }).fill('Da-Ana')
  await page.getByLabel('Nome exibido').fill('Modelos da Ana')
  await page.getByLabel('Endpoint (URL completa)').fill(`${api.url}/v1/chat/completions`)

  await page.getByLabel('Chave da API').fill('sk-errada')
  await probe()
  await showsResult('A API recusou a chave. Confira se ela foi copiada inteira.')

  await page.getByLabel('Chave da API').fill(KEY)
  const { models } = api
  api.models = []
  await probe()
  await showsResult('A API respondeu, mas não lista os modelos dela. Digite os modelos abaixo.')

  api.silent = true
  await probe()
  await showsResult(/demor|respond/)
  api.silent = false

  api.models = models
  await probe()
  await showsResult('Chave válida — 2 modelo(s) encontrado(s).')
  await page.getByLabel('Modelo padrão').selectOption('modelo-b')

  // The API is saved, but the response is lost: a second try doesn't add another one. The error dialog opens while the person is
  // typing, and the next key press doesn't close it.
  const refusal = newGate()
  await page.route(
    '**/me/llm-save',
    async route => {
      await route.fetch()
      await refusal.opened
      await route.abort()
    },
    { times: 1 },
  )
  await page.getByRole('button', { name: 'Salvar API' }).click()
  await page.getByLabel('Nome exibido').press('Space')
  refusal.open()
  const trouble = page.getByRole('dialog').filter({ has: page.getByRole('button', { name: 'OK' }) })
  const isTold = trouble.waitFor().then(() => true)
  while (!(await Promise.race([isTold, page.keyboard.press('Space')]))) {}
  await page.keyboard.press('Space')
  await trouble.getByRole('button', { name: 'OK' }).click()
  await page.getByRole('button', { name: 'Salvar API' }).click()
  await page.getByText('API salva — ela já está disponível no seletor de IA.').waitFor()
  await expect.poll(() => row().textContent()).toContain('da-ana · chat · modelo-a, modelo-b')
  await expect.poll(() => page.locator('.api-editor').count()).toBe(0)
  await close()
})

test('a second API with the same id doesn’t replace the first, and the prompt box tells their models apart', async () => {
  const second = page.locator('.api').filter({ hasText: 'Outra da Ana' })
  await openSettings('IA')
  await page.getByRole('button', { name: 'Adicionar API' }).click()
  await page.getByLabel('Fornecedor').selectOption('Outro (endpoint próprio)')
  await page.getByLabel('ID', { exact: true }).fill('da-ana')
  await page.getByLabel('Nome exibido').fill('Outra da Ana')
  await page.getByLabel('Endpoint (URL completa)').fill(`${api.url}/v1/chat/completions`)
  await page.getByLabel('Chave da API').fill(KEY)
  await page.getByRole('button', { name: 'Salvar API' }).click()
  await second.waitFor()
  expect(await row().count()).toBe(1)
  await expect.poll(() => chip().textContent()).toContain('modelo-b · Modelos da Ana · ')
  await second.getByTitle('Remover').click()
  await page.getByRole('dialog').last().getByRole('button', { name: 'Remover' }).click()
  await second.waitFor({ state: 'detached' })
  await close()
})

test('an API that is set as default answers new threads', async () => {
  await openSettings('IA')
  await row().getByTitle('Usar como padrão').click()
  await row().getByText('padrão', { exact: true }).waitFor()
  await close()
  await page.reload()
  await page.locator('.new-thread').click()
  await page.locator('.tkc-sync button').click()
  await chip().getByText('modelo-b').waitFor()
  await page.locator('#promptInput').fill('Olá, modelo')
  await page.locator('#promptInput').press('Enter')
  await page.getByText('Você disse: Olá, modelo').waitFor()
  expect(api.requests.at(-1)?.body.model).toBe('modelo-b')

  // After a reload the model's name shows before the service has answered.
  const late = newGate()
  await page.route('**/me/features', route => late.opened.then(() => route.continue()), { times: 1 })
  await page.reload()
  await chip().getByText('modelo-b').waitFor()
  late.open()
})

test('a changed list of models is announced, and an open form keeps its text', async () => {
  await openSettings('IA')
  await page.getByRole('button', { name: 'Adicionar API' }).click()
  await page.getByLabel('Chave da API').fill('sk-meio-dig')
  api.models = ['modelo-b', 'modelo-c']
  const badge = row().getByRole('button', { name: 'atualizada' })
  // Opening the tab loads the current list.
  const updateCount = async () => {
    await page.getByRole('tab', { name: 'Aparência' }).click()
    const answer = page.waitForResponse('**/me/llm-list')
    await page.getByRole('tab', { name: 'IA', exact: true }).click()
    await answer
    await page.evaluate(() => new Promise(requestAnimationFrame))
    return badge.count()
  }
  await expect.poll(updateCount).toBe(1)
  await expect.poll(() => badge.getAttribute('title')).toMatch(/: \+1: modelo-c · −1: modelo-a$/)
  await expect.poll(() => page.getByLabel('Chave da API').inputValue()).toBe('sk-meio-dig')
  await badge.click()
  await badge.waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Cancelar' }).click()
  await close()
})

test('quick changes of the default models are all saved, even if the first is slow', async () => {
  await openSettings('IA')
  let saved = 0
  page.on('response', response => {
    if (response.url().endsWith('/me/aimodos-save')) saved++
  })
  await page.route(
    '**/me/aimodos-save',
    async route => {
      await new Promise(done => setTimeout(done, 500))
      await route.continue()
    },
    { times: 1 },
  )
  const choices = ['analise', 'estrutura'].map(mode => page.locator(`#saiModoProv-${mode}`))
  for (const choice of choices) await choice.selectOption('da-ana')
  await expect.poll(() => saved).toBe(2)
  await page.reload()
  await openSettings('IA')
  for (const choice of choices) await expect.poll(() => choice.inputValue()).toBe('da-ana')
  await close()
})

test('when an API is removed, a thread that used it continues with another one', async () => {
  await openSettings('IA')
  await row().getByTitle('Remover').click()
  await page.getByRole('dialog').last().getByRole('button', { name: 'Remover' }).click()
  await page.getByText('Modelo indisponível; seleção atualizada.').waitFor()
  await row().waitFor({ state: 'detached' })
  await close()
  await chip().getByText('Demo').waitFor()
  const before = api.requests.length
  await page.locator('#promptInput').fill('E agora?')
  await page.locator('#promptInput').press('Enter')
  await page.getByText('modelo de demonstração').first().waitFor()
  expect(api.requests.length).toBe(before)
})

test('the service sends an API’s key to that API alone, and the key is stored nowhere in plain text', async () => {
  const kept = await page.context().storageState({ indexedDB: true })
  expect(JSON.stringify(kept)).not.toContain(KEY)
  expect((await Promise.all(answers)).join('\n')).not.toContain(KEY)
  expect(velmora.output()).not.toContain(KEY)
  const files = readdirSync(data, { recursive: true, withFileTypes: true }).filter(one => one.isFile())
  expect(files.length).toBeGreaterThan(0)
  for (const file of files) expect(readFileSync(join(file.parentPath, file.name)).includes(KEY)).toBe(false)
  expect(api.requests[0].headers.authorization).toBe(`Bearer ${KEY}`)
})

test('the local server’s models can be chosen in Vault threads, and a failed connection is reported', async () => {
  const local = await startScriptedApi(['llama-da-casa'])
  const address = local.url.replace('http://', '')
  await openSettings('Servidor local')
  await page.getByRole('button', { name: 'Testar conexão' }).click()
  await page.getByText('Informe o endereço primeiro.').waitFor()
  await page.getByLabel('Endereço do servidor local').fill(`${address}/`)
  await page.getByRole('button', { name: 'Testar conexão' }).click()
  await page.getByText('Conectado! Modelos: llama-da-casa').waitFor()
  await expect.poll(() => page.getByLabel('Endereço do servidor local').inputValue()).toBe(local.url)
  await local.close()
  await page.getByRole('button', { name: 'Testar conexão' }).click()
  await page.getByText('Falhou. Confira o IP, se está na mesma rede e se o Ollama aceita conexões externas.').waitFor()
  await close()
  // The server's models are stored with its address.
  await page.reload()
  await page.getByRole('button', { name: 'Voltar', exact: true }).first().click()
  await page.getByRole('button', { name: 'Nova thread' }).first().click()
  await page.locator('.tkc-cofre button').first().click()
  await chip().getByText('llama-da-casa').waitFor()
})
