import type { Page } from 'playwright-core'
import { beforeAll, expect } from 'vitest'
import { startFakeVendors } from '../service/tasks/fake-vendors'
import { askConcierge, conciergePanel } from './concierge'
import { conversation, newThread, send, waitForReply } from './conversation'
import {
  ana,
  newDevice,
  newTestSequence,
  type RunningService,
  signInNewAccount,
  startVelmora,
  temporaryFolder,
} from './kit'
import { type ScriptedApi, type ScriptedRequest, says, startScriptedApi } from './scripted-api'

const test = newTestSequence()

let api: ScriptedApi
let velmora: RunningService
let page: Page

beforeAll(async () => {
  api = await startScriptedApi()
  const search = [{ title: 'Piscina', pageid: 7, snippet: 'Um tanque de água', timestamp: '' }]
  const vendors = await startFakeVendors({ 'pt.wikipedia.org/w/api.php': { query: { search } } })
  velmora = await startVelmora({
    VELMORA_DATA: temporaryFolder(),
    TASK_TOOLS_URL: vendors.url,
    MODEL_API_TESTE: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: ['modelo-a'] }),
  })
  page = await (await newDevice()).newPage()
  await signInNewAccount(page, velmora.url, ana, velmora.invite)
  await newThread(page, 'Semana')
})

/** A model that can't be streamed, and that marks only the end of its reasoning. */
const thinks = (thought: string, answer: string) => (asked: ScriptedRequest) =>
  asked.body.stream
    ? asked.refuse(400, { error: { message: 'Your organization must be verified to stream this model.' } })
    : says(`${thought}\n</think>\n\n${answer}`)(asked)

const shows = (text: string) => conversation(page).getByText(text)

test('an answer leaves out the model’s reasoning, also from a model that can’t stream', async () => {
  api.answer = thinks('Hoje é quarta.', 'Quarta-feira.')
  await send(page, 'Que dia é hoje?')
  await waitForReply(page)
  await expect.poll(() => conversation(page).locator('.bubble-content').last().innerText()).toBe('Quarta-feira.')
})

test('the concierge ignores actions in the model’s reasoning', async () => {
  api.answer = asked => {
    asked.say('Eu poderia criar uma: [[ACAO:criar-pasta::Nunca]]')
    says('\n</think>\n\nNão é preciso criar nada.')(asked)
  }
  await askConcierge(page, 'Organize tudo')
  await conciergePanel(page).getByText('Não é preciso criar nada.').waitFor()
  await expect.poll(() => conciergePanel(page).getByText('Nunca').count()).toBe(0)
  await page.keyboard.press('Escape')
})

test('an answer names only sources that its model has read', async () => {
  const sources = conversation(page).getByRole('button', { name: 'Fontes' })
  const before = await sources.count()
  api.answer = says('Um tanque.')
  await send(page, 'O que é uma piscina?')
  await shows('Um tanque.').waitFor()
  await waitForReply(page)
  expect(await sources.count()).toBe(before + 1)

  // Some models only think at first. The second try is made without what was found.
  const hasPages = ({ body }: ScriptedRequest) => JSON.stringify(body.messages).includes('[BUSCA NA WEB]')
  api.answer = asked => (hasPages(asked) ? says('', 'Vou ver.') : says('É funda.'))(asked)
  await send(page, 'Quando a piscina é aquecida?')
  await shows('É funda.').waitFor()
  await waitForReply(page)
  expect(await sources.count()).toBe(before + 1)
})

test('at an API’s rate limit the answer waits and continues by itself, or can be stopped', async () => {
  let pause = 3
  api.answer = asked => {
    // Only prompts are refused, not the background jobs of the thread.
    if (!asked.question.startsWith('E ') || !pause) return says('Quinta-feira.')(asked)
    asked.refuse(429, { error: { message: `You exceeded your current quota. Please retry in ${pause}s.` } })
    pause = 0
  }
  await send(page, 'E amanhã?')
  await shows('pede uma pausa').waitFor()
  await shows('Quinta-feira.').waitFor()
  await waitForReply(page)
  await shows('pede uma pausa').waitFor({ state: 'detached' })

  pause = 60
  await send(page, 'E depois?')
  await shows('pede uma pausa').waitFor()
  await page.locator('#sendBtn').click()
  await shows('Resposta interrompida antes de começar').waitFor()
  await shows('pede uma pausa').waitFor({ state: 'detached' })
})
