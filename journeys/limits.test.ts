import type { Page } from 'playwright-core'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import { conversation, newThread, send, waitForReply } from './conversation'
import {
  ana,
  bruno,
  makeAccount,
  newDevice,
  type Person,
  type RunningService,
  signIn,
  signInNewAccount,
  startVelmora,
  temporaryFolder,
} from './kit'
import { type ScriptedApi, type ScriptedRequest, says, startScriptedApi } from './scripted-api'

let api: ScriptedApi
let service: RunningService
let page: Page
let uid: string
/** Sends a request to the service as the SuperAdmin. */
// biome-ignore lint/suspicious/noExplicitAny: tests say what they expect of an answer
let administer: (path: string, body: object) => Promise<any>

const signInAs = async ({ email, password }: Person) => {
  const answer = await fetch(`${service.url}/identitytoolkit.googleapis.com/v1/accounts:signInWithPassword?key=x`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ email, password, returnSecureToken: true }),
  })
  return answer.json()
}

beforeAll(async () => {
  api = await startScriptedApi()
  service = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    MODEL_API_NOSSA: JSON.stringify({
      baseUrl: `${api.url}/v1`,
      models: ['modelo-a'],
      thinking: 'qwen',
      nativeSearch: true,
    }),
  })
  await makeAccount(service.url, ana, service.invite)
  const { idToken } = await signInAs(ana)
  administer = async (path, body) => {
    const answer = await fetch(`${service.url}/admin/${path}`, {
      method: 'POST',
      headers: { authorization: `Bearer ${idToken}` },
      body: JSON.stringify(body),
    })
    expect(answer.status).toBe(200)
    return answer.json()
  }
  const { code } = await administer('invite-create', { code: 'BRUNO', role: 'domestic' })
  page = await (await newDevice()).newPage()
  await signInNewAccount(page, service.url, bruno, code)
  uid = (await signInAs(bruno)).localId
})

beforeEach(() => {
  api.answer = says('Pronto.')
})

test('the daily limit of messages holds across windows', async () => {
  await administer('settings-save', { dailyMessages: 3 })
  const second = await page.context().newPage()
  await second.goto(service.url)
  await newThread(page, 'Primeira janela')
  await newThread(second, 'Segunda janela')
  for (const window of [page, second]) {
    await send(window, 'Olá')
    await conversation(window).getByText('Pronto.').waitFor()
    await waitForReply(window)
  }
  await Promise.all([page, second].map(window => send(window, 'E agora?')))
  const outcomes = async () =>
    (await Promise.all([page, second].map(window => conversation(window).innerText())))
      .join()
      .match(/Pronto\.|Erro|limite diário de mensagens \(3\)\. Ele recomeça em \d+ h\./g)
  const limit = expect.stringMatching('limite')
  await expect.poll(async () => (await outcomes())?.sort()).toEqual(['Pronto.', 'Pronto.', 'Pronto.', limit])
  await second.close()
  await administer('settings-save', { dailyMessages: 1000 })
})

test('two admins who change a person’s limits at the same time keep each other’s changes', async () => {
  const quota = (dailyMessages: number) => ({ enabled: true, dailyMessages, dailyTokens: 0, dailyImages: 0 })
  await administer('user-set-grants', { uid, grants: { nossa: quota(50) } })
  const window = await (await newDevice()).newPage()
  await signIn(window, service.url, ana)
  await window.getByRole('button', { name: 'Admin', exact: true }).click()
  await window.getByRole('button', { name: 'Plataforma' }).click()
  await window.getByRole('button', { name: 'Usuários' }).click()
  const open = () => window.getByRole('button', { name: `Cotas: ${bruno.name}` }).click()
  const messages = window.getByRole('group', { name: 'nossa' }).getByLabel('msgs/dia')
  // The list in the window still shows the old value.
  await administer('user-set-grants', { uid, grants: { nossa: quota(40) } })
  await open()
  await expect.poll(() => messages.inputValue()).toBe('40')
  await window.getByLabel('imgs/dia').fill('5.000')
  await administer('user-set-grants', { uid, grants: { nossa: quota(30) } })
  // The same holds for the integrations, which are saved all at once. After that, the panel still asks to save the quotas.
  await window.getByRole('button', { name: 'Integrações', exact: true }).click()
  await window.getByLabel('Agentes de código').selectOption('on')
  await administer('user-set-features', { uid, features: { task: false } })
  await window.getByRole('button', { name: 'Salvar integrações' }).dblclick({ delay: 50 })
  await window.getByRole('button', { name: 'Salvar cota' }).click()
  await window.locator('.console-panel').waitFor({ state: 'detached' })
  await open()
  await expect.poll(() => messages.inputValue()).toBe('30')
  expect(await window.getByLabel('imgs/dia').inputValue()).toBe('5000')
  const { users } = (await administer('users', {})) as unknown as { users: { uid: string; features: object }[] }
  expect(users.find(one => one.uid === uid)!.features).toEqual({ task: false, code: true })
  await window.close()
  await administer('user-set-features', { uid, features: {} })
  await administer('user-set-grants', { uid, grants: { nossa: quota(0), image: quota(0) } })
})

test('a form of the console saves only what was changed in it, and not what it showed of the rest', async () => {
  const window = await (await newDevice()).newPage()
  await signIn(window, service.url, ana)
  await window.getByRole('button', { name: 'Admin', exact: true }).click()
  await window.getByRole('button', { name: 'Plataforma' }).click()
  const open = (part: string) => window.getByRole('button', { name: part, exact: true }).click()

  // An API that costs money is switched off, and its address changes, while its form is open.
  const paid = { id: 'paga', baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a', 'modelo-b'], shared: true }
  const listed = async () =>
    (await administer('llm-list', {})).providers.find((one: { id: string }) => one.id === paid.id)
  await administer('llm-save', paid)
  await open('IA & APIs')
  await window.getByRole('button', { name: 'Editar: paga' }).click()
  await administer('llm-save', { ...paid, active: false, baseUrl: `${api.url}/v1/outro/chat/completions` })
  await window.getByLabel('Nome exibido').fill('A paga')
  await window.getByLabel('Modelo padrão').selectOption('modelo-b')
  await window.getByRole('button', { name: 'Salvar LLM' }).click()
  await window.locator('.api-editor').waitFor({ state: 'detached' })
  expect(await listed()).toMatchObject({
    label: 'A paga',
    defaultModel: 'modelo-b',
    active: false,
    shared: true,
    hasKey: true,
    baseUrl: `${api.url}/v1/outro/chat/completions`,
  })
  // It was removed: without its key, it would only fail for everybody.
  await window.getByRole('button', { name: 'Editar: A paga' }).click()
  await administer('llm-delete', { id: paid.id })
  await window.getByRole('button', { name: 'Salvar LLM' }).click()
  await window.getByText('Esta API já não existe.').waitFor()
  await window.getByRole('button', { name: 'OK' }).click()
  expect(await listed()).toBeUndefined()
  await window.getByRole('button', { name: 'Cancelar' }).click()
  // A new API is refused, and another window adds one with the same id before the second try: both keep their own key.
  await open('Busca')
  await open('IA & APIs')
  await window.getByRole('button', { name: 'Editar: A paga' }).waitFor({ state: 'detached' })
  await window.getByRole('button', { name: 'Adicionar API' }).click()
  await window.getByLabel('Fornecedor').selectOption('Outro (endpoint próprio)')
  await window.getByLabel('ID (curto, sem espaços').fill(paid.id)
  await window.getByLabel('Endpoint (URL completa)').fill('nova')
  await window.getByRole('button', { name: 'Salvar LLM' }).click()
  await window.getByText('O endpoint é um endereço completo').waitFor()
  await window.getByRole('button', { name: 'OK' }).click()
  await window.getByLabel('Endpoint (URL completa)').fill(`${api.url}/v1/nova/chat/completions`)
  await administer('llm-save', paid)
  await window.getByRole('button', { name: 'Salvar LLM' }).click()
  await window.locator('.api-editor').waitFor({ state: 'detached' })
  expect(await listed()).toMatchObject({ baseUrl: `${api.url}/v1/chat/completions`, hasKey: true })
  for (const id of [paid.id, `${paid.id}-2`]) await administer('llm-delete', { id })

  // A search service is switched off while its form is open.
  const tavily = { id: 'tavily1', kind: 'tavily', apiKey: 'chave' }
  await administer('search-save', tavily)
  await open('Busca')
  await window.getByRole('button', { name: 'Editar: tavily1' }).click()
  await administer('search-save', { ...tavily, active: false })
  await window.getByLabel('Nome exibido').fill('A paga')
  await window.getByRole('button', { name: 'Salvar', exact: true }).click()
  await window.getByRole('dialog').waitFor({ state: 'detached' })
  expect((await administer('search-list', {})).providers).toMatchObject([
    { label: 'A paga', active: false, hasKey: true },
  ])
  await administer('search-delete', { id: tavily.id })

  // An integration is switched off for one role, while another one's are being changed.
  await open('Acesso & limites')
  await window.getByLabel('Comando /task (criar tarefas) — Membro').uncheck()
  await administer('role-features-save', { role: 'orgadmin', features: { code: false } })
  await window.getByRole('button', { name: 'Salvar padrões' }).click()
  await window.getByText('✓ Salvo.').waitFor()
  const { roleFeatures } = await administer('role-features-get', {})
  await window.getByLabel('Mensagens por dia').fill('2.000')
  await window.getByRole('button', { name: 'Salvar', exact: true }).click()
  await window.getByText('✓ Limite salvo.').waitFor()
  expect(await administer('settings', {})).toEqual({ dailyMessages: 2000 })
  expect(roleFeatures).toMatchObject({ member: { task: false, code: true }, orgadmin: { task: true, code: false } })
  await window.close()
})

test('automatic suggestions stop silently at the daily limit', async () => {
  api.answer = asked =>
    says(asked.body.stream ? 'Pronto.' : '[{"titulo": "Mais um passo", "prompt": "E depois?"}]')(asked)
  await newThread(page, 'Passo a passo')
  await send(page, 'Por onde começo?')
  await waitForReply(page)
  const { users } = await administer('users', {})
  const { usageToday } = users.find((one: { uid: string }) => one.uid === uid)
  await administer('settings-save', { dailyMessages: usageToday + 2 })
  await page.getByRole('button', { name: 'Insight' }).click()
  const refused = page.waitForResponse(answer => answer.url().endsWith('/chat') && answer.status() === 429)
  await page.getByRole('button', { name: 'Mais um passo' }).click()
  await refused
  await expect.poll(() => page.locator('#insightPanel').count()).toBe(0)
  expect(await conversation(page).innerText()).not.toContain('limite')
  await administer('settings-save', { dailyMessages: 1000 })
})

test('an integration that is switched off for a role is off from the next prompt on', async () => {
  await newThread(page, 'Com e sem busca')
  const searches = async (question: string) => {
    await send(page, question)
    const sent = () => api.requests.find(one => one.body.stream && one.question === question)
    await expect.poll(sent).toBeDefined()
    await waitForReply(page)
    return sent()!.body.enable_search
  }
  expect(await searches('Quem ganhou ontem?')).toBe(true)
  await administer('role-features-save', { role: 'domestic', features: { busca: false, task: false } })
  expect(await searches('E quem joga hoje?')).toBe(undefined)
  await send(page, '/task')
  await conversation(page).getByText('está desativado para a sua conta. Fale com o administrador.').waitFor()
})

test('disabling an account ends its running answer, returns it to the sign-in and tells why', async () => {
  await newThread(page, 'Interrompida')
  const asked = new Promise<ScriptedRequest>(done => {
    api.answer = one => {
      if (!one.body.stream) return says('{}')(one)
      one.say('Era uma vez ')
      done(one)
    }
  })
  await send(page, 'Conte uma história')
  await conversation(page).getByText('Era uma vez').waitFor()
  await administer('user-disable', { uid, disabled: true })
  await (await asked).hungUp
  await page.getByRole('button', { name: 'Entrar', exact: true }).waitFor()
  await page.getByText('Sua sessão terminou. Entre de novo para continuar.').waitFor()
  await page.getByLabel('E-mail').fill(bruno.email)
  await page.getByLabel('Senha', { exact: true }).fill(bruno.password)
  await page.getByRole('button', { name: 'Entrar', exact: true }).click()
  await page.getByText('Sua conta foi desativada. Fale com quem administra o Velmora.').waitFor()
})
