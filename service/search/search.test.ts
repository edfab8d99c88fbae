import { beforeEach, expect, test, vi } from 'vitest'
import { END_OF_DATA } from '../../common/chat'
import { startTestService } from '../models/test-service'
import { responseWith, startFakeVendors } from '../tasks/fake-vendors'

const tavily = 'api.tavily.com/search'
const keenable = 'api.keenable.ai/v1/search'
const wikipedia = 'pt.wikipedia.org/w/api.php'

const vendors = await startFakeVendors()
const baseUrl = `${vendors.url}/modelo/v1/chat/completions`
const { newPerson, service } = await startTestService({
  TASK_TOOLS_URL: vendors.url,
  SEARCH_CONTACT: 'ti@exemplo.com',
  MODEL_API_X: JSON.stringify({ baseUrl, models: ['m1'], shared: true }),
  MODEL_API_SABE: JSON.stringify({ baseUrl, models: ['m1'], shared: true, nativeSearch: true }),
})
const boss = await newPerson('superadmin')
const ana = await newPerson()
vi.spyOn(console, 'error').mockImplementation(() => {})

const page = (title: string, text: string) => ({ title, url: `https://exemplo.com/${title}`, content: text })
const answers = {
  'modelo/v1/chat/completions': 'data: {"choices":[{"delta":{"content":"Pronto."}}]}\ndata: [DONE]\n',
  [tavily]: {
    results: [page('ibge', 'Lisboa tem 545 mil pessoas.'), { title: 'x', url: 'javascript:alert(1)', content: 'x' }],
  },
  [keenable]: {
    results: [{ title: 'outra', url: 'https://exemplo.com/outra', description: 'd', snippet: 'Meio milhão.' }],
  },
  [wikipedia]: {
    query: {
      search: [{ title: 'Lisboa', pageid: 7, snippet: 'A <b>capital</b> de Portugal &amp; mais', timestamp: '' }],
    },
  },
}

/** Asks in a chat. Returns the pages that the reply names, and what the model got with the question. */
const ask = async (content: string | object[] = 'Quantas pessoas moram em Lisboa?', more = {}) => {
  const body = { provider: 'x', stream: true, search: true, messages: [{ role: 'user', content }], ...more }
  const lines = (await (await ana.post('/chat', body)).text()).split('\n').filter(line => line.startsWith('data: {'))
  const records = lines.map(line => JSON.parse(line.slice(6)))
  const sent = vendors.last('modelo/v1/chat/completions').body.messages
  expect(records.at(-1)).toEqual({ choices: [{ delta: { content: 'Pronto.' } }] })
  return {
    sources: records[0].velmora_sources?.map(({ url }: { url: string }) => url) ?? [],
    told: sent.length > 1 ? sent.at(-2).content : '',
  }
}

const save = (id: string, more: object) => boss.call('/admin/search-save', { id, kind: id, ...more })
beforeEach(async () => {
  vendors.script = { ...answers }
  await save('tavily', { order: 1, apiKey: 'tvly-secreta' })
  await save('keenable', { order: 2, apiKey: 'keen_secreta' })
})

test('the first service finds pages for the model, and the person is told which', async () => {
  const { sources, told } = await ask()
  expect(sources).toEqual(['https://exemplo.com/ibge'])
  expect(told).toContain('Lisboa tem 545 mil pessoas.')
  expect(vendors.last(tavily)).toMatchObject({
    headers: { authorization: 'Bearer tvly-secreta' },
    body: { query: 'Quantas pessoas moram em Lisboa?' },
  })
  const { providers } = (await boss.call('/admin/search-list')).body
  expect(providers).toMatchObject([{ id: 'tavily', hasKey: true, active: true, label: 'tavily' }, { id: 'keenable' }])
  expect(JSON.stringify(providers)).not.toContain('secreta')
})

test('if a service fails, the next one is asked, and the first is left out for a while; a reply comes even if all fail', async () => {
  vendors.script[tavily] = responseWith(432, { detail: { error: 'plan used up' } })
  expect((await ask()).sources).toEqual(['https://exemplo.com/outra'])
  expect(vendors.last(keenable).headers).toMatchObject({ 'x-api-key': 'keen_secreta' })
  const before = vendors.requests.filter(({ path }) => path === tavily).length
  await ask()
  expect(vendors.requests.filter(({ path }) => path === tavily)).toHaveLength(before)

  vendors.script[keenable] = 'hangs up'
  expect((await ask()).sources).toEqual(['https://pt.wikipedia.org/?curid=7'])
  vendors.script[wikipedia] = { surpresa: true }
  expect(await ask()).toEqual({ sources: [], told: '' })
})

test('without a service of its own the platform asks the encyclopedia', async () => {
  await save('keenable', { active: false })
  await boss.call('/admin/search-delete', { id: 'tavily' })
  // The encyclopedia failed in the test before, so it isn't asked for a minute.
  vi.setSystemTime(Date.now() + 120_000)
  const { sources, told } = await ask()
  vi.useRealTimers()
  expect(sources).toEqual(['https://pt.wikipedia.org/?curid=7'])
  expect(told).toContain('A capital de Portugal & mais')
  expect(vendors.last(wikipedia)).toMatchObject({
    headers: { 'user-agent': expect.stringMatching(/^Velmora\/[\d.]+ \(ti@exemplo\.com\)$/) },
    query: { srsearch: 'pessoas moram Lisboa', list: 'search', format: 'json' },
  })
})

test('the result of a tool goes to the model, but not to search services', async () => {
  await ask(
    `RESULTADO DA FERRAMENTA MCP:\nQuem deve 900 reais é Bruno Melo.\n\n${END_OF_DATA}\n\nQuantas pessoas moram em Lisboa?`,
  )
  expect(vendors.last(tavily).body.query).toBe('Quantas pessoas moram em Lisboa?')
})

test('no search is made for a greeting, a file, a model that searches by itself, or a person without the right', async () => {
  const before = vendors.requests.filter(({ path }) => !path.startsWith('modelo')).length
  await ask('Bom dia!')
  await ask('[Arquivo anexado: "contrato.txt" (text/plain)]\nConteúdo:\nsegredo\n\nQuem assina?')
  const path = '/home/ana/clientes/padaria.txt'
  await ask(
    `Referências de ID neste prompt:\nfid#x7k2p = arquivo "${path}"\n\n[caminho: ${path}]\n\nQuem é o dono da padaria?`,
  )
  const picture = { type: 'image_url', image_url: { url: 'data:image/png;base64,AAAA' } }
  await ask([{ type: 'text', text: 'Quem pintou este quadro?' }, picture])
  await ask(undefined, { search: false })
  await ask(undefined, { provider: 'sabe' })
  await service.backend.access.setPersonal(ana.uid, { features: { busca: false } })
  await ask()
  await service.backend.access.setPersonal(ana.uid, { features: {} })
  expect(vendors.requests.filter(({ path }) => !path.startsWith('modelo'))).toHaveLength(before)
})

test('an agent’s search is sent in its own words, and returns more pages', async () => {
  const { token } = (await ana.call('/me/device-token-create', { name: '' })).body
  const answer = await fetch(`${service.url}/v1/search`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', authorization: `Bearer ${token}` },
    body: JSON.stringify({ query: 'lisboa população' }),
  })
  expect(await answer.json()).toEqual({ results: [page('ibge', 'Lisboa tem 545 mil pessoas.')] })
  expect(vendors.last(tavily).body).toMatchObject({ query: 'lisboa população', max_results: 15 })
})

test('a stored key is never used for another vendor', async () => {
  await save('tavily', { label: 'Busca' })
  expect((await boss.call('/admin/search-list')).body.providers.at(-2)).toMatchObject({ label: 'Busca', hasKey: true })
  await save('tavily', { kind: 'keenable' })
  const { providers } = (await boss.call('/admin/search-list')).body
  expect(providers.find(({ id }: { id: string }) => id === 'tavily').hasKey).toBe(false)
  expect((await ana.call('/admin/search-list')).status).toBe(403)
})
