import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeAll, expect } from 'vitest'
import { type Coder, environmentFor, OWN_ENGINE_BUTTON, type Step, startCoder, startPlannedModel } from './coder'
import { ana, newGate, newTestSequence } from './kit'
import { calls, later, type ScriptedApi, says, startScriptedApi } from './scripted-api'

const test = newTestSequence()

let api: ScriptedApi
/** The person's own model server. */
let local: ScriptedApi
let plans: Record<string, Step[]>
let coder: Coder
let page: Page

beforeAll(async () => {
  const model = await startPlannedModel()
  ;({ api, plans } = model)
  local = await startScriptedApi()
  local.answer = says('Fica em casa.')
  coder = await startCoder(ana, environmentFor(api))
  page = coder.page
  await page.evaluate(url => localStorage.setItem('velmora-local-llm-url', url), local.url)
  await page.reload()
  await page.getByRole('button', { name: OWN_ENGINE_BUTTON }).click()
})

/** Starts the program and opens the coding screen. */
const start = async () => {
  coder.desktop = await coder.computer.start()
  page = coder.page
  await page.getByRole('button', { name: OWN_ENGINE_BUTTON }).click()
}

const button = (name: string) => page.getByRole('button', { name, exact: true })
const project = (name: string) => page.locator('#codeRecentes').getByRole('button', { name }).first()
const said = (text: string) => page.locator('.said', { hasText: text })
const draft = () => page.locator('#codePrompt').inputValue()
const asked = () => page.locator('.asked').allInnerTexts()
const ask = async (text: string) => {
  await page.locator('#codePrompt').fill(text)
  await page.keyboard.press('Enter')
  await page.locator('.asked', { hasText: text }).last().waitFor()
}
const idle = () => page.locator('#codeTrabalhando').waitFor({ state: 'detached' })

test('conversations, drafts and queued prompts survive a change of channel, a reload and a restart', async () => {
  await coder.open('loja')
  plans.Pinte = [says('Pintei a loja.')]
  await ask('Pinte')
  await said('Pintei a loja.').waitFor()
  await idle()
  const school = await coder.open('escola', { 'aula.md': '# Aula\n' })
  plans.Estude = [says('Estudei.')]
  await ask('Estude')
  await said('Estudei.').waitFor()
  await idle()
  await page.locator('#codePrompt').fill('Rascunho da escola')

  await project('loja').click()
  await page.locator('#codeModelo').selectOption('Servidor local (modelo-a)')
  await page.getByText('Canal privado — Servidor local · modelo-a').waitFor()
  // A browser may lose only this key, and the page then looks like a new installation.
  await page.evaluate(() => localStorage.removeItem('velmora-install'))
  await page.reload()
  await said('Pintei a loja.').waitFor()
  await page.getByText('Sessão nova').waitFor()
  // Opening a project of another channel ends no session yet: the channel changes only with that project's next prompt.
  await project('escola').click()
  await said('Estudei.').waitFor()
  await page.getByText('Este projeto usa outro canal').waitFor()
  expect(await draft()).toBe('Rascunho da escola')
  // Its files can be edited even while it uses another channel.
  await page.locator('#codeTree').getByRole('button', { name: 'aula.md' }).click()
  await page.locator('#codeViewer .cm-content').click()
  await page.keyboard.type('Oi. ')
  await page.keyboard.press('Control+s')
  await expect.poll(() => readFileSync(join(school, 'aula.md'), 'utf8')).toContain('Oi. ')
  await project('loja').click()

  local.answer = ({ say }) => say('Estou no')
  await ask('Guarde')
  await said('Estou no').waitFor()
  for (const text of ['Um', 'Dois']) await ask(text)
  await page.locator('#codePrompt').fill('Rascunho da loja')
  // Ten projects are more recent now. This one only stays in the list, at its end, because it has a conversation and drafts.
  await page.evaluate(() => {
    const others = Array.from({ length: 10 }, (_, at) => `/outra/${at}`)
    localStorage.setItem('vx_code_recentes', JSON.stringify(others))
  })
  // The window asks before it closes, since an agent is working.
  const [question] = await Promise.all([page.waitForEvent('dialog'), page.close({ runBeforeUnload: true })])
  await question.accept()
  await coder.desktop.ended

  await start()
  await project('loja').click()
  await page.getByText('Canal privado — Servidor local · modelo-a').waitFor()
  await page.getByText('2 na fila').waitFor()
  // Opening the project moved it from the end of the list to the top.
  await expect.poll(() => page.locator('#codeRecentes').evaluate(list => list.scrollTop)).toBe(0)
  expect(await asked()).toEqual(['Pinte', 'Guarde', '[na fila] Um', '[na fila] Dois'])
  expect(await said('Estou no').count()).toBe(1)
  // The partial answer is marked as cut off.
  await page.locator('.trouble', { hasText: 'o motor de código encerrou' }).waitFor()
  expect(await draft()).toBe('Rascunho da loja')

  const before = api.requests.length
  local.answer = says('Fica em casa.')
  await page.keyboard.press('Enter')
  await expect.poll(() => local.requests.at(-1)!.question).toBe('Rascunho da loja')
  await idle()
  expect(api.requests.length).toBe(before)
  const answers = ['Pintei a loja.', 'Estou no', ...Array(3).fill('Fica em casa.')]
  await expect.poll(() => page.locator('.said').allInnerTexts()).toEqual(answers)
  await project('escola').click()
  await page.getByText('Este projeto usa outro canal').waitFor()
  expect(await draft()).toBe('Rascunho da escola')
  await page.keyboard.press('Enter')
  await expect.poll(() => api.requests.at(-1)!.question).toBe('Rascunho da escola')
  await idle()
})

test('after a failed request, queued prompts wait until the person sends them', async () => {
  const refusal = newGate()
  plans.Tente = [({ refuse }) => refusal.opened.then(() => refuse(429, { error: 'Try again in 12m0s' }))]
  await ask('Tente')
  for (const text of ['Três', 'Quatro']) await ask(text)
  refusal.open()
  await page.locator('.trouble', { hasText: '429' }).waitFor()
  await page.reload()
  await page.getByText('2 na fila').waitFor()
  expect(api.requests.at(-1)!.question).toBe('Tente')
  delete plans.Tente
  await page.getByTitle('Enviar', { exact: true }).click()
  await expect.poll(() => api.requests.at(-1)!.question).toBe('Quatro')
})

test('agents use a new address of the person’s model server, but only once none of them works', async () => {
  const moved = await startScriptedApi()
  moved.answer = says('Mudei de casa.')
  // The channel can't change while an agent works.
  await idle()
  await project('loja').click()
  await page.getByText('Este projeto usa outro canal').waitFor()
  const step = later(says('Ainda na casa velha.'))
  local.answer = step
  await ask('Onde você está?')
  await expect.poll(() => local.requests.at(-1)!.question).toBe('Onde você está?')
  await page.getByRole('banner').getByTitle('Fechar').click()
  await button('Configurações').click()
  await page.getByRole('tab', { name: 'Servidor local' }).click()
  await page.locator('#localLlmUrlInput').fill(moved.url)
  await button('Salvar').click()
  await page.getByText('Salvo.').waitFor()
  await page.reload()
  await page.getByRole('button', { name: OWN_ENGINE_BUTTON }).click()
  step.now()
  await said('Ainda na casa velha.').waitFor()
  await idle()
  await ask('E agora?')
  await said('Mudei de casa.').waitFor()
  await idle()
  await project('escola').click()
  await page.getByText('Este projeto usa outro canal').waitFor()
})

test('conversations survive when the program is killed', async () => {
  plans.Insista = [says('Insisti.')]
  await ask('Insista')
  await said('Insisti.').waitFor()
  await idle()
  plans.Rode = [calls(['run_command', { command: 'ls' }])]
  await ask('Rode')
  await page.locator('.asks-you', { hasText: 'Rodar o comando' }).waitFor()
  coder.desktop.process.kill('SIGKILL')
  await coder.desktop.ended
  await start()
  await project('escola').click()
  await said('Insisti.').waitFor()
  await page.getByText('Pronto — ').waitFor()
  // The agent's question is closed, since its turn has ended.
  await page.getByText('O turno terminou antes da resposta.').waitFor()
  expect(await page.locator('.asks-you, .step.rodando').count()).toBe(0)
})

test('a prompt that waits for a knowledge base survives a reload, and returns to the box when it is stopped', async () => {
  const [listed] = await Promise.all([page.waitForRequest('**/projects/list'), page.reload()])
  const headers = { 'content-type': 'application/json', authorization: listed.headers().authorization }
  const body = JSON.stringify({ name: 'Marca' })
  await fetch(listed.url().replace('list', 'create'), { method: 'POST', headers, body })
  await page.reload()
  await page.locator('#codeBase').selectOption('Base: Marca')
  const knowledge = newGate()
  await page.route('**/knowledge/query', async route => {
    await knowledge.opened
    const response = await route.fetch().catch(() => undefined)
    if (response) await route.fulfill({ response, json: { texto: 'Azul.' } }).catch(() => {})
  })
  await ask('De que cor?')
  await Promise.all([page.waitForRequest('**/knowledge/query'), page.reload()])
  await page.locator('.asked', { hasText: 'De que cor?' }).waitFor()
  await page.locator('#codeInterruptBtn').click()
  await idle()
  expect(await draft()).toBe('De que cor?')
  expect(await asked()).not.toContain('De que cor?')
  await Promise.all([page.waitForRequest('**/knowledge/query'), page.locator('#codePrompt').press('Enter')])
  await page.locator('#codeBase').selectOption('Base de conhecimento: não')
  knowledge.open()
  await page.getByText('Base "Marca" consultada').waitFor()
  await expect.poll(() => api.requests.at(-1)!.question).toContain('De que cor?')
})

test('a conversation with thousands of steps is complete after a reload', async () => {
  await page.evaluate(async () => {
    const { sessions } = await window.velmoraCode!.status()
    const { id: sessionID } = sessions.find(({ dir }) => dir.endsWith('/escola'))!
    const shell = (window as unknown as { velmoraShell: { take(piece: string): void } }).velmoraShell
    for (let step = 0; step < 3000; step++) {
      const data = { sessionID, turno: 1, callID: `passo-${step}`, tool: 'read_file', input: { path: `${step}.txt` } }
      const news = { type: 'session.next.tool.called', data }
      shell.take(`${JSON.stringify({ name: 'velmoraCode.onEvent', news })}\n`)
    }
  })
  await page.reload()
  await page.locator('.step', { hasText: '2999.txt' }).waitFor()
  await page.locator('.messages').evaluate(list => list.scrollTo(0, 0))
  await page.locator('.asked', { hasText: 'Estude' }).waitFor()
  await page.getByText('0.txt', { exact: true }).waitFor()
})

test('a closed project is restored as it was, also after a restart, until the person removes it from the list', async () => {
  const folder = await coder.open('oficina', { 'leia.md': '# Oficina\n', 'velho.txt': 'Só aqui' })
  await page.locator('#codeTree').getByRole('button', { name: 'velho.txt' }).click()
  await page.locator('#codeViewer').getByText('Só aqui').waitFor()
  rmSync(join(folder, 'velho.txt'))
  plans.Conserte = [says('Consertei.')]
  await ask('Conserte')
  await said('Consertei.').waitFor()
  await idle()
  const file = () => page.locator('#codeViewer')
  await file().getByText('Este arquivo não existe mais na pasta.').waitFor()
  await page.locator('#codeTree').getByRole('button', { name: 'leia.md' }).click()
  await file().locator('.cm-content').click()
  await page.keyboard.press('Control+Home')
  await page.keyboard.type('Não salvo ainda. ')
  plans.Continue = [({ say }) => say('Estou no meio')]
  await ask('Continue')
  await said('Estou no meio').waitFor()
  for (const text of ['Um', 'Dois']) await ask(text)
  await page.locator('#codePrompt').fill('Rascunho da oficina')
  await button('Encerrar').click()
  await page.getByRole('dialog').getByRole('button', { name: 'Encerrar' }).click()
  await project('oficina').waitFor()
  // The window closes without a question, since everything is stored.
  await page.close({ runBeforeUnload: true })
  await coder.desktop.ended

  await start()
  const isRestored = async () => {
    await page.getByText('2 na fila').waitFor()
    expect(await asked()).toEqual(['Conserte', 'Continue', '[na fila] Um', '[na fila] Dois'])
    expect(await draft()).toBe('Rascunho da oficina')
    await file().getByText('Não salvo ainda. # Oficina').waitFor()
    await file().getByText('● alterado').waitFor()
    // The text of a deleted file is only there.
    await page.getByRole('tab', { name: 'velho.txt' }).waitFor()
  }
  await page.getByTitle('Escolher pasta').click()
  await isRestored()

  // If the folder was renamed, everything moves to the new name.
  await button('Encerrar').click()
  const renamed = `${folder} nova`
  renameSync(folder, renamed)
  writeFileSync(join(renamed, 'leia.md'), 'De outra pessoa')
  coder.computer.picks(renamed)
  await page.getByRole('button', { name: folder }).click()
  await page.getByText(`A pasta ${folder} não existe mais.`).waitFor()
  await button('Escolher de novo').click()
  await page.getByText('Pronto — ').waitFor()
  await isRestored()
  await file().getByText('O arquivo mudou enquanto você escrevia.').waitFor()
  await button('Salvar por cima').click()
  await expect.poll(() => readFileSync(join(renamed, 'leia.md'), 'utf8')).toBe('Não salvo ainda. # Oficina\n')

  const row = page.locator('#codeRecentes .project', { hasText: 'oficina' })
  expect(await row.count()).toBe(1)
  const question = page.getByRole('dialog')
  await row.hover()
  await row.getByTitle('Tirar da lista').click()
  await question.getByText('a conversa com o agente, o que espera na fila, o rascunho').waitFor()
  await question.getByRole('button', { name: 'Cancelar' }).click()
  await said('Consertei.').waitFor()
  await row.getByTitle('Tirar da lista').click()
  await question.getByRole('button', { name: 'Excluir' }).click()
  await row.waitFor({ state: 'detached' })
  await page.getByTitle('Escolher pasta').click()
  await page.getByText('Tudo pronto em').waitFor()
  expect(await draft()).toBe('')
})
