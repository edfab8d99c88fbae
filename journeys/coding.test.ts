import { spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { beforeAll, expect } from 'vitest'
import { type Coder, environmentFor, OPENCODE_STAND_IN, type Step, startCoder, startPlannedModel } from './coder'
import type { Computer, Desktop } from './computer'
import { ana, bruno, newGate, newTestSequence } from './kit'
import { calls, later, type ScriptedApi, says, startScriptedApi } from './scripted-api'

const test = newTestSequence()

/** The button that opens the coding screen with our own engine, where `opencode` is offered too. */
const OWN_ENGINE_BUTTON = 'Laboratório/Agente'

let api: ScriptedApi
let computer: Computer
let desktop: Desktop
let page: Page

let open: Coder['open']
let idle: Coder['idle']
/** For each prompt, what the model does, call by call. */
let plans: Record<string, Step[]>

beforeAll(async () => {
  const model = await startPlannedModel()
  ;({ api, plans } = model)
  const coder = await startCoder(ana, environmentFor(api), { programs: OPENCODE_STAND_IN })
  ;({ computer, desktop, page, open, idle } = coder)
  await page.getByRole('button', { name: OWN_ENGINE_BUTTON }).click()
})

const project = (name: string) => page.locator('#codeRecentes').getByRole('button', { name }).first()
const ask = async (text: string) => {
  await page.locator('#codePrompt').fill(text)
  await page.keyboard.press('Enter')
}
const button = (name: string) => page.getByRole('button', { name, exact: true })
const leave = () => page.getByRole('banner').getByRole('button', { name: 'Fechar' }).click()
const said = (text: string) => page.locator('.said', { hasText: text })
/** The prompts that reached the model, in order. */
const prompts = () => [...new Set(api.requests.filter(({ body }) => body.tools).map(({ question }) => question))]

test('an agent asks before it writes a file or runs a command', async () => {
  const shop = await open('loja', { 'preço.txt': 'R$ 10' })
  const trace = join(shop, 'rodou')
  plans.Aumente = [
    calls(['read_file', { filePath: 'preço.txt' }]),
    calls(['edit_file', { filePath: 'preço.txt', oldText: '10', newText: '12' }]),
    calls(['run_command', { command: `touch '${trace}'` }]),
    says('O preço **subiu**, sem o comando.\n\n- [ ] Avisar os clientes'),
  ]
  await ask('Aumente o preço')
  await page.getByText('Editar o arquivo').waitFor()
  await page.locator('.change .added', { hasText: '12' }).waitFor()
  expect(readFileSync(join(shop, 'preço.txt'), 'utf8')).toBe('R$ 10')
  await button('Permitir uma vez').click()
  await page.getByText('Rodar o comando').waitFor()
  expect(readFileSync(join(shop, 'preço.txt'), 'utf8')).toBe('R$ 12')
  await button('Recusar').click()
  await said('O preço subiu').locator('b').waitFor()
  await page.getByLabel('Avisar os clientes').check()
  await button('Enviar seleções ao prompt').click()
  await expect.poll(() => page.locator('#codePrompt').inputValue()).toBe('Avisar os clientes')
  expect(existsSync(trace)).toBe(false)
  expect(await page.locator('.step').allInnerTexts()).toEqual([
    expect.stringMatching(/Lendo\s+preço\.txt/),
    expect.stringMatching(/Editando\s+preço\.txt/),
    expect.stringMatching(/Rodando\s+touch/),
  ])
})

test('allowing commands with “always” tells how far that goes, and can be revoked with one click', async () => {
  plans.Rode = [
    calls(['run_command', { command: 'echo um' }]),
    calls(['run_command', { command: 'echo dois' }]),
    calls(['run_command', { command: 'ls ..' }]),
    says('Rodei.'),
  ]
  await open('sempre')
  await ask('Rode os dois')
  await page.getByText('“Sempre” deixa o agente rodar qualquer comando').waitFor()
  // This button only exists for tools of servers.
  expect(await button('Aprovar p/ esta pasta').count()).toBe(0)
  await button('Sempre').click()
  await page.getByText('Isto alcança algo fora da pasta').waitFor()
  expect(await button('Sempre').count()).toBe(0)
  await button('Recusar').click()
  await said('Rodei.').waitFor()
  await idle()
  const permission = page.getByRole('button', { name: 'Pode rodar qualquer comando' })
  await permission.waitFor()
  await page.reload()
  await permission.click()
  await permission.waitFor({ state: 'detached' })
  plans.Rode = [calls(['run_command', { command: 'echo três' }]), says('Não rodei.')]
  await ask('Rode mais um')
  await button('Recusar').click()
  await idle()
})

test('every step of the agent is shown, and failed ones with their reason, also after a reload', async () => {
  plans.Teste = [
    calls(['run_command', { command: 'npm test' }]),
    calls(['edit_file', { filePath: 'preço.txt', oldText: '15', newText: '20' }]),
    calls(['read_file', { filePath: 'preço.txt' }]),
    says('Um teste falhou.'),
  ]
  await open('testes', { 'package.json': '{"scripts":{"test":"exit 7"}}', 'preço.txt': 'R$ 10' })
  await ask('Teste')
  await button('Permitir uma vez').click()
  await said('Um teste falhou.').waitFor()
  const steps = () => page.locator('.step').evaluateAll(all => all.map(one => [one.className, one.textContent]))
  const shown = [
    [expect.stringContaining('step falhou'), expect.stringMatching(/Rodando\s*npm test\s*saiu com código 7/)],
    [
      expect.stringContaining('step falhou'),
      expect.stringMatching(/Editando\s*preço.txt\s*O trecho a trocar não está no arquivo\./),
    ],
    [expect.stringContaining('step feito'), expect.stringMatching(/Lendo\s*preço.txt/)],
  ]
  expect(await steps()).toEqual(shown)
  await page.reload()
  await said('Um teste falhou.').waitFor()
  expect(await steps()).toEqual(shown)
  await project('loja').click()
})

test('a new prompt and the agent’s question scroll into view, and the focus returns to the box after the answer', async () => {
  plans.Explique = [says(Array(80).fill('Um parágrafo.').join('\n\n'))]
  plans.Pinte = [
    calls(['run_command', { command: 'true' }]),
    calls(['ask_user', { question: 'Qual cor?', options: ['Azul', 'Verde'] }]),
    says('Pintei.'),
  ]
  await ask('Explique')
  await said('Um parágrafo.').waitFor()
  await idle()
  const list = page.getByLabel('Conversa', { exact: true })
  await list.hover()
  await page.mouse.wheel(0, -1500)
  await page.getByTitle('Ir para o fim da conversa').waitFor()
  await ask('Pinte a porta')
  const isInSight = (element: Element) => {
    const [{ top, bottom }, place] = [element, element.closest('.messages')!].map(one => one.getBoundingClientRect())
    return top >= place.top && bottom <= place.bottom
  }
  await expect.poll(() => page.locator('.asks-you').evaluate(isInSight)).toBe(true)
  const status = page.locator('#codeStatus')
  expect(await status.innerText()).toBe('Esperando a sua resposta')
  const hasFocus = () => page.locator('#codePrompt:focus').waitFor()
  await button('Permitir uma vez').click()
  await hasFocus()
  await button('Responder').click()
  await status.getByText('Responda todas as perguntas antes de enviar.').waitFor()
  await button('Azul').click()
  await status.getByText('Esperando a sua resposta').waitFor()
  await button('Responder').click()
  await hasFocus()
  await said('Pintei.').waitFor()
  await status.getByText('Pronto').waitFor()
})

test('an agent in the background notifies the person of its question, and continues with the answer', async () => {
  plans.Escolha = [calls(['ask_user', { question: 'Qual cor?', options: ['Azul', 'Verde'] }]), says('Fica azul.')]
  // The question comes while the person is at another project.
  const question = later(plans.Escolha[0])
  plans.Escolha[0] = question
  await ask('Escolha uma cor')
  await page.locator('#codeTrabalhando').waitFor()
  await open('escola')
  question.now()
  await project('loja').getByText('aguarda').waitFor()
  await page.getByText('O agente em "loja" espera por você').click()
  await button('Azul').click()
  await button('Responder').click()
  await said('Fica azul.').waitFor()
  expect(api.requests.at(-1)!.body.messages.at(-1)).toMatchObject({ role: 'tool', content: 'Resposta da pessoa: Azul' })

  // The list of steps covers the conversation.
  await page.getByRole('button', { name: 'Trajectory' }).click()
  plans.Pergunte = [calls(['ask_user', { question: 'Qual tom?', options: ['Claro'] }]), says('Fica claro.')]
  await ask('Pergunte de novo')
  await page.getByText('O agente em "loja" espera por você').click()
  await button('Deixar ele decidir').click()
  await said('Fica claro.').waitFor()
  await idle()
  await project('escola').click()
  await page.getByText('Tudo pronto em').waitFor()
})

test('queued prompts are sent in order, after one that interrupts the agent', async () => {
  plans.Comece = [({ say }) => say('Estou no meio')]
  api.requests.length = 0
  await ask('Comece')
  await said('Estou no meio').waitFor()
  for (const text of ['Um', 'Dois', 'Três']) await ask(text)
  await page.getByText('3 na fila').waitFor()
  const box = page.locator('#codePrompt')
  await box.fill('Ainda escre')
  await page.getByTitle('Editar mensagem na fila').click()
  expect(await box.inputValue()).toBe('Três')
  await page.locator('#codePrompt').fill('Antes de tudo')
  await page.locator('#codeSteerBtn').click()
  await expect
    .poll(prompts)
    .toEqual(['Comece', expect.stringMatching(/^Nova instrução: Antes de tudo\n/), 'Um', 'Dois'])
  await idle()
  expect(await page.locator('.asked').allInnerTexts()).toEqual(['Comece', 'Antes de tudo', 'Um', 'Dois'])
  await page.getByTitle('Continuar este rascunho').click()
  expect(await box.inputValue()).toBe('Ainda escre')
  await box.fill('')
})

test('closing a project ends only its own agent', async () => {
  plans.Trabalhe = [({ say }) => say('Trabalhando na loja')]
  plans.Estude = [({ say }) => say('Estudando na escola')]
  await ask('Estude')
  await said('Estudando').waitFor()
  const [school] = api.requests.slice(-1)
  await project('loja').click()
  await ask('Trabalhe')
  await said('Trabalhando').waitFor()
  const [shop] = api.requests.slice(-1)
  await project('escola').click()
  await button('Encerrar').click()
  await page.getByRole('dialog').getByRole('button', { name: 'Encerrar' }).click()
  await page.getByText('Projeto encerrado. O outro projeto continua trabalhando.').waitFor()
  // The engine can't be changed while an agent is working.
  await leave()
  await page.getByRole('button', { name: 'Código/Terminal' }).click()
  await page.getByText('não troco de motor no meio do trabalho').waitFor()
  await school.hungUp
  shop.say(', e terminei.')
  shop.end()
  await project('loja').click()
  await said('Trabalhando na loja, e terminei.').waitFor()
  await idle()
})

test('a project whose folder is gone shows an error, and can be removed from the list', async () => {
  const folder = join(computer.home, 'escola')
  rmSync(folder, { recursive: true })
  await project('escola').click()
  await page.getByText(`A pasta ${folder} não existe mais. Tire-a da lista de projetos`).waitFor()
  const row = page.locator('#codeRecentes .project', { hasText: 'escola' })
  await row.getByTitle('Tirar da lista').click()
  await page.getByText('Isto exclui deste aparelho: a conversa com o agente.').waitFor()
  await button('Excluir').click()
  await row.waitFor({ state: 'detached' })

  // A project also gets onto the list if its session only begins later, for example with another model.
  computer.picks(folder)
  await page.getByTitle('Escolher pasta').click()
  await page.getByText(`A pasta ${folder} não existe mais.`).waitFor()
  mkdirSync(folder)
  await page.locator('#codeModelo').selectOption('modelo-b')
  await page.getByText('Tudo pronto em').waitFor()
  await page.locator('#codeModelo').selectOption('modelo-a')
  await page.getByText('Modelo agora é modelo-a').waitFor()
  await button('Encerrar').click()
  await page.getByText('Continuar de onde parou').waitFor()
  await row.waitFor()
  await project('loja').click()
})

test('after a reload the page shows the working agent, its question and the draft, even before the service answers', async () => {
  plans.Organize = [
    calls(['list_dir', {}]),
    asked => {
      asked.say('Vou criar uma pasta.')
      calls(['run_command', { command: 'mkdir notas' }])(asked)
    },
    says('Organizei.'),
  ]
  await ask('Organize a pasta')
  await page.locator('.asks-you', { hasText: 'Rodar o comando' }).waitFor()
  await ask('Depois disso, descanse')
  await page.locator('#codePrompt').fill('Ainda escre')
  // A slow network.
  const network = newGate()
  await page.route('**/bootstrap', route => network.opened.then(() => route.continue()))
  await page.reload()
  await said('Vou criar uma pasta.').waitFor()
  await page.locator('#codeStatus').getByText('Esperando a sua resposta').waitFor()
  network.open()
  await page.getByText('1 na fila').waitFor()
  expect(await page.locator('#codePrompt').inputValue()).toBe('Ainda escre')
  expect((await page.locator('.step').allInnerTexts()).slice(-2)).toEqual([
    expect.stringMatching(/Listando/),
    expect.stringMatching(/Rodando\s+mkdir notas/),
  ])
  await button('Permitir uma vez').click()
  await said('Organizei.').waitFor()
  expect(existsSync(join(computer.home, 'loja/notas'))).toBe(true)
  await idle()
  expect(prompts().at(-1)).toBe('Depois disso, descanse')
})

test('a reload during a reply shows all of its text so far', async () => {
  plans.Conte = [({ say }) => say('Era uma vez ')]
  await ask('Conte')
  await said('Era uma vez').waitFor()
  await page.reload()
  await said('Era uma vez').waitFor()
  const story = api.requests.at(-1)!
  story.say('uma loja')
  await said('Era uma vez uma loja').waitFor()
  story.end()
  await idle()
  expect(await said('Era uma vez uma loja').count()).toBe(1)
})

/** Switches the engines' events to the page on or off. Responses to its requests always arrive. */
const receiveEvents = (all: boolean) =>
  page.evaluate(all => {
    type Line = { take: (piece: string) => void; whole?: Line['take'] }
    const line = (window as unknown as { velmoraShell: Line }).velmoraShell
    const whole = (line.whole ??= line.take)
    const isAnswer = (said: string) => !said.includes('velmoraCode.onEvent')
    line.take = all ? whole : piece => whole(piece.split('\n').filter(isAnswer).join('\n'))
  }, all)
/** The window gets the focus again. */
const comeBack = () => page.evaluate(() => dispatchEvent(new Event('focus')))

test('a page that missed events of the agent loads them when its window gets the focus', async () => {
  plans.Decida = [({ say }) => say('Pinto '), says('Decidi.')]
  await ask('Decida')
  await said('Pinto').waitFor()
  const asked = api.requests.at(-1)!
  /** The state of the engine's sessions, as JSON. */
  const sessionsAsJson = () => page.evaluate(async () => JSON.stringify((await window.velmoraCode!.status()).sessions))
  await receiveEvents(false)
  asked.say('de azul ')
  await expect.poll(sessionsAsJson).toContain('Pinto de azul ')
  await receiveEvents(true)
  asked.say('a porta.')
  await said('Pinto a porta.').waitFor()
  await comeBack()
  await said('Pinto de azul a porta.').waitFor()

  await receiveEvents(false)
  calls(['run_command', { command: 'true' }])(asked)
  await expect.poll(sessionsAsJson).toContain('permission.asked')
  await receiveEvents(true)
  await comeBack()
  await button('Permitir uma vez').click()
  await said('Decidi.').waitFor()
  await idle()
  expect(await said('Pinto de azul a porta.').count()).toBe(1)
})

test('a page that missed the end of a turn asks the engine for it', async () => {
  const answer = later(says('Acabei faz tempo.'))
  plans.Demore = [answer]
  await ask('Demore')
  await page.locator('#codeTrabalhando').waitFor()
  const missTurnEnd = async (end: { now(): unknown }) => {
    await receiveEvents(false)
    await end.now()
    await expect
      .poll(() =>
        page.evaluate(async () => (await window.velmoraCode!.status()).sessions.some(({ running }) => running)),
      )
      .toBe(false)
    await receiveEvents(true)
    expect(await page.locator('#codeTrabalhando').count()).toBe(1)
    await comeBack()
  }
  await missTurnEnd(answer)
  await said('Acabei faz tempo.').waitFor()
  await idle()

  plans.Prossiga = [
    calls(['run_command', { command: 'true' }]),
    asked => {
      asked.say('Falta olhar.')
      calls(['list_dir', {}])(asked)
    },
    says('Olhei.'),
  ]
  await ask('Prossiga')
  await button('Permitir uma vez').waitFor()
  await missTurnEnd({ now: () => button('Permitir uma vez').click() })
  await said('Olhei.').waitFor()
  await idle()
  expect(await said('Falta olhar.').count()).toBe(1)
  expect(await page.locator('.asked', { hasText: 'Prossiga' }).count()).toBe(1)
  const steps = page.locator('.step')
  await expect.poll(async () => (await steps.allInnerTexts()).slice(-2).join()).toMatch(/Rodando\s+true.*Listando/s)
  expect(await steps.evaluateAll(all => all.slice(-2).map(({ className }) => className))).toEqual(
    Array(2).fill(expect.stringContaining('step feito')),
  )

  const refusal = later(asked => asked.refuse(400, { error: { message: 'context length exceeded' } }))
  plans.Falhe = [refusal]
  await ask('Falhe')
  await page.locator('#codeTrabalhando').waitFor()
  await missTurnEnd(refusal)
  await page.locator('.trouble', { hasText: 'passou do tamanho' }).waitFor()
  await idle()
  // The failed prompt stays in the conversation, so the next request contains both.
  delete plans.Falhe
  // The missing answer isn't replaced by that of another turn.
  expect(await said('Acabei faz tempo.').count()).toBe(1)
})

test('an error of the model API shows what the person can do', async () => {
  const advice = {
    401: 'recusou a credencial',
    402: 'sem crédito',
    404: 'Escolha outro no seletor',
    429: 'modelo com limite maior',
  }
  for (const [status, text] of Object.entries(advice)) {
    // With a shorter wait, the agent would repeat the request by itself.
    plans.Tente = [asked => asked.refuse(Number(status), {}, { 'retry-after': '720' })]
    await ask('Tente')
    await page.locator('.trouble', { hasText: text }).waitFor()
    await idle()
  }
  await page.reload()
  for (const text of Object.values(advice)) await page.locator('.trouble', { hasText: text }).last().waitFor()
  await page.getByText('Pronto — nuvem · modelo-a').waitFor()
})

test('a change of model applies at once, and the private channel sends nothing to the service', async () => {
  const model = page.locator('#codeModelo')
  const last = () => api.requests.at(-1)!
  await model.selectOption('modelo-b')
  await page.getByText('Modelo agora é modelo-b').waitFor()
  await ask('Com qual modelo?')
  await expect.poll(() => last().body.model).toBe('modelo-b')
  await idle()

  await page.evaluate(url => localStorage.setItem('velmora-local-llm-url', url), api.url)
  await page.reload()
  await model.selectOption('Servidor local (modelo-a)')
  await page.getByText('Canal privado — Servidor local · modelo-a').waitFor()
  await page.locator('#codeCoopBtn').click()
  await page.getByText('No canal privado nada é compartilhado').waitFor()
  await ask('Por onde?')
  await expect.poll(() => [last().question, last().headers.authorization]).toEqual(['Por onde?', 'Bearer local'])
  await idle()
  // The person changes their mind while the engine is still starting.
  await page.evaluate(() => window.velmoraCode!.tokenClear())
  const token = newGate()
  await page.route('**/device-token-create', route => token.opened.then(() => route.continue()))
  await Promise.all([page.waitForRequest('**/device-token-create'), model.selectOption('modelo-a')])
  await model.selectOption('Servidor local (modelo-a)')
  token.open()
  await page.getByText('Canal privado — Servidor local · modelo-a').waitFor()
  await ask('E assim?')
  await expect.poll(() => [last().question, last().headers.authorization]).toEqual(['E assim?', 'Bearer local'])
  await idle()
  await model.selectOption('modelo-a')
  await page.getByText('Pronto — nuvem · modelo-a').waitFor()
  await ask('E agora?')
  await expect.poll(() => [last().question, last().headers.authorization]).toEqual(['E agora?', 'Bearer chave'])
  await idle()
})

test('an engine that is chosen while the other one is still starting is the one that works', async () => {
  await page.evaluate(() => window.velmoraCode!.tokenClear())
  const token = newGate()
  await page.route('**/device-token-create', route => token.opened.then(() => route.continue()))
  await leave()
  await Promise.all([
    page.waitForRequest('**/device-token-create'),
    page.getByRole('button', { name: 'Código/Terminal' }).click(),
  ])
  await leave()
  await page.getByRole('button', { name: OWN_ENGINE_BUTTON }).click()
  token.open()
  await page.getByText('Pronto — nuvem · modelo-a · motor Artífice').waitFor()
})

test('the coding screen is unchanged after a visit to the admin console', async () => {
  const bar = () => page.locator('.work > .bar').boundingBox()
  const before = await bar()
  await leave()
  await button('Admin').click()
  await page.getByText('Tokens por API').waitFor()
  await button('Voltar ao app').click()
  await page.getByRole('button', { name: OWN_ENGINE_BUTTON }).click()
  expect(await bar()).toEqual(before)
})

/** All descendants of a process. */
const descendantsOf = (parent: number): number[] => {
  const children = `${spawnSync('pgrep', ['-P', `${parent}`]).stdout}`.split('\n').filter(Boolean).map(Number)
  return children.flatMap(child => [child, ...descendantsOf(child)])
}

test('when `opencode` crashes, the turn ends and the project continues with a new process', async () => {
  await leave()
  await page.getByRole('button', { name: 'Código/Terminal' }).click()
  await page.getByText('motor opencode').waitFor({ timeout: 60_000 })
  plans.Dure = [({ say }) => say('Começo')]
  await ask('Dure muito')
  await said('Começo').waitFor()
  const engine = descendantsOf(desktop.process.pid!).find(id =>
    /opencode/.test(readFileSync(`/proc/${id}/cmdline`, 'utf8')),
  )!
  process.kill(engine, 'SIGKILL')
  await page.locator('.trouble', { hasText: 'o motor de código encerrou' }).waitFor()
  await idle()
  await page.getByText('Erro no motor').waitFor()
  await project('loja').click()
  await page.getByText('motor opencode').waitFor({ timeout: 60_000 })
  await ask('Está aí?')
  await said('Pronto.').last().waitFor()
})

test('a sign-out ends the agents, and the next account sees nothing of them', async () => {
  plans.Continue = [({ say }) => say('Continuo')]
  await ask('Continue')
  await said('Continuo').waitFor()
  const [last] = api.requests.slice(-1)
  await leave()
  await page.locator('.person .face').click()
  await button('Sair').click()
  await page.getByText('Há agentes trabalhando: loja.').waitFor()
  await page.getByRole('dialog').getByRole('button', { name: 'Sair' }).click()
  await last.hungUp
  await desktop.signUp(bruno)
  await page.getByRole('button', { name: OWN_ENGINE_BUTTON }).click()
  await page.getByText('Continuar de onde parou').waitFor()
  await project('loja').click()
  await page.getByText('Tudo pronto em').waitFor()
})

test('when the account gets or loses an API for coding, open projects continue with a model that is there', async () => {
  const own = await startScriptedApi(['modelo-c'])
  own.answer = says('Sou outro.')
  const openApis = async () => {
    await leave()
    await button('Configurações').click()
    await page.getByRole('tab', { name: 'IA', exact: true }).click()
  }
  const returnTo = async (engine: string) => {
    await button('Fechar').last().click()
    await page.getByRole('button', { name: engine }).click()
  }
  const ownApi = page.locator('.api').filter({ hasText: 'modelo-c' })
  await openApis()
  await button('Adicionar API').click()
  await page.getByLabel('Fornecedor').selectOption('Outro (endpoint próprio)')
  await page.getByLabel('ID', { exact: true }).fill('minha')
  await page.getByLabel('Endpoint (URL completa)').fill(`${own.url}/v1`)
  await button('Salvar API').click()
  await ownApi.waitFor()
  await returnTo(OWN_ENGINE_BUTTON)
  await page.getByText('Modelo agora é modelo-c').waitFor()
  await ask('Quem é você?')
  await said('Sou outro.').waitFor()
  await idle()

  // `opencode` only knows the models that it was started with.
  await leave()
  await page.getByRole('button', { name: 'Código/Terminal' }).click()
  await page.getByText('minha · modelo-c · motor opencode').waitFor()
  await openApis()
  await ownApi.getByTitle('Remover').click()
  await page.getByRole('dialog').last().getByRole('button', { name: 'Remover' }).click()
  await ownApi.waitFor({ state: 'detached' })
  await returnTo('Código/Terminal')
  await page.getByText('nuvem · modelo-a · motor opencode').waitFor()
})
