import { readFileSync } from 'node:fs'
import { beforeAll, expect } from 'vitest'
import { type Coder, environmentFor, OWN_ENGINE_BUTTON, startCoder, startPlannedModel } from './coder'
import { ana, newTestSequence } from './kit'
import { calls, later, type ScriptedApi, type ScriptedRequest, says } from './scripted-api'

const test = newTestSequence()

let api: ScriptedApi
let plans: Record<string, ((asked: ScriptedRequest) => unknown)[]>
let coder: Coder

beforeAll(async () => {
  ;({ api, plans } = await startPlannedModel())
  coder = await startCoder(ana, environmentFor(api))
  await coder.page.getByRole('button', { name: OWN_ENGINE_BUTTON }).click()
  await coder.open('loja', { 'preço.txt': 'R$ 10' })
})

const button = (name: string) => coder.page.getByRole('button', { name, exact: true })
/** The tools and the system message of the agent's latest request to the model. */
const latest = () => {
  const { body } = api.requests.filter(({ body }) => body.tools).at(-1)!
  const tools = body.tools as { function: { name: string } }[]
  return { tools: tools.map(one => one.function.name).sort(), system: body.messages[0].content }
}

test('the agent follows its preset, also when that changes during a turn', async () => {
  const { page, ask, idle } = coder
  await page.locator('#hsPresetChip').click()
  await button('Duplicar como custom: Minimal mode').click()
  await page.getByLabel('Nome').fill('Leitura')
  await page.getByLabel('Shell').uncheck()
  await button('Salvar').click()
  expect(await page.locator('#hsPresetChip').innerText()).toBe('Standard mode')
  await page.getByRole('button', { name: 'Leitura Custom' }).click()
  await page.getByText('Preset ativo: Leitura.').waitFor()
  await page.keyboard.press('Escape')

  const reading = later(calls(['read_file', { filePath: 'preço.txt' }]))
  plans.Leia = [reading, says('Custa R$ 10.')]
  await ask('Leia o preço')
  await expect.poll(() => latest().tools).toEqual(['edit_file', 'read_file'])
  await page.locator('#hsPresetChip').click()
  await button('Editar: Leitura').click()
  await page.getByLabel('Editar trechos').uncheck()
  await page.getByLabel('Instrução de sistema').fill('Responda em uma frase.')
  await button('Salvar').click()
  await page.keyboard.press('Escape')
  reading.now()
  await idle()
  expect(latest()).toEqual({ tools: ['read_file'], system: expect.stringContaining('Responda em uma frase.') })

  await page.locator('#hsPresetChip').click()
  await button('Editar: Leitura').click()
  await button('Excluir').click()
  await page.getByRole('dialog').last().getByRole('button', { name: 'Excluir' }).click()
  await page.getByText('Preset ativo: Standard mode.').waitFor()
  await page.keyboard.press('Escape')
})

test('changes of access, effort and plugins apply from the next call on, and to new sessions', async () => {
  const { page, ask, idle, open } = coder
  await page.getByTitle('Modo de acesso do agente').click()
  await button('Read Only').click()
  await page.getByText('Acesso: Read Only.').waitFor()
  await page.getByTitle('Modelo e esforço').click()
  await page.getByRole('button', { name: 'Effort · High' }).click()
  await button('Low').click()
  await page.getByText('Effort: Low.').waitFor()
  await page.getByTitle('Plugins do agente').click()
  const limit = page.getByLabel('Timeout (s)')
  await limit.fill('0')
  await limit.press('Tab')
  expect(await limit.inputValue()).toBe('120')
  await button('Plugin list').click()
  await button('Desligar: web-search').click()
  await page.getByText('Plugin desligado.').waitFor()
  await page.keyboard.press('Escape')
  const limited = ['ask_user', 'list_dir', 'read_file', 'search_files']
  await ask('O que há aqui?')
  await idle()
  expect(latest().tools).toEqual(limited)
  await open('escola')
  await ask('E aqui?')
  await idle()
  expect(latest().tools).toEqual(limited)
  expect(api.requests.at(-1)!.body.reasoning_effort).toBe('low')
})

test('each project has its own list of steps, statistics and log', async () => {
  const { page, ask, idle } = coder
  const project = (name: string) => page.locator('#codeRecentes').getByRole('button', { name }).first()
  plans.Procure = [calls(['search_files', { pattern: 'recreio' }]), says('Não há nada.')]
  await ask('Procure o recreio')
  await idle()
  await page.locator('#hsStats').getByText('2 turns · 1 steps').waitFor()
  await project('loja').click()
  await page.locator('#hsStats').getByText('2 turns · 1 steps').waitFor()
  await button('Trajectory').click()
  const steps = page.locator('#hsTraj li')
  await steps.getByText('Leia o preço').waitFor()
  await page.getByPlaceholder('Search trajectory…').fill('read_file')
  expect(await steps.allInnerTexts()).toEqual([
    expect.stringMatching(/^TOOL\s+read_file \{"filePath":"preço.txt"\} +→ +R\$ 10$/),
  ])
  const file = page.evaluate(() => new Promise<string>(done => window.velmoraDesktop!.onDownload(done)))
  await page.getByTitle('Baixar o log da sessão (JSON)').click()
  const log = JSON.parse(readFileSync(await file, 'utf8'))
  expect(log).toMatchObject({ preset: 'Standard mode', acesso: 'readonly', effort: 'low', stats: { turnos: 2 } })
  expect(JSON.stringify(log.entradas)).not.toContain('recreio')
})

test('a computer whose device token was revoked gets a new one when its agent needs it', async () => {
  const { page, ask, idle } = coder
  const devices = page.locator('.settings .devices li')
  const showDevices = async () => {
    await page.getByRole('banner').getByTitle('Fechar').click()
    await page.getByRole('button', { name: 'Configurações' }).click()
    await page.getByRole('tab', { name: 'Dispositivos' }).click()
    await devices.getByText('Este computador').waitFor()
  }
  await showDevices()
  await devices.getByRole('button', { name: 'Revogar' }).click()
  await page.getByRole('dialog').last().getByRole('button', { name: 'Revogar' }).click()
  await page.getByText('Nenhum computador ainda.').waitFor()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: OWN_ENGINE_BUTTON }).click()
  await button('Chat').click()
  await ask('Continua aí?')
  await idle()
  await page.locator('.said').last().getByText('Pronto.').waitFor()
  await showDevices()
  expect(await devices.count()).toBe(1)
})
