import { existsSync, mkdtempSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeEach, expect, test } from 'vitest'
import type { EngineEvent, TrajectoryEntry, TrajectoryStats } from '../../../common/coding'
import type { ToolServers } from '../../../common/mcp/summary'
import { calls, type ScriptedRequest, says, startScriptedApi } from '../../../journeys/scripted-api'
import { newHarness } from '.'

const api = await startScriptedApi()
const folder = realpathSync(mkdtempSync(join(tmpdir(), 'velmora-agente-')))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

const called: unknown[] = []
const tool = (nome: string) => ({ nome, descricao: '', schema: null })
const servers: ToolServers = {
  resumo: () => [
    { nome: 'minha agenda', id: 'a', enabled: true, status: 'online', tools: [tool('ler')] },
    { nome: 'minha.agenda', id: 'b', enabled: true, status: 'online', tools: [tool('ler')] },
    { nome: 'harness', id: 'c', enabled: true, status: 'online', tools: [tool('run_command')] },
    { nome: 'parado', id: 'd', enabled: true, status: 'erro', tools: [tool('nada')] },
  ],
  async chamarTool(...given) {
    called.push(given.slice(0, 3))
    return 'Reunião às 10h'
  },
  paraOpencode: () => ({ mcp: {}, env: {} }),
}

const engine = newHarness(servers)
let events: EngineEvent[] = []
let script: ((request: ScriptedRequest) => unknown)[] = []
let session = ''
api.answer = request => (script.shift() ?? says('Pronto.'))(request)

const post = (route: string, body: object = {}) => engine.request('POST', route, body)
const next = async <Type extends EngineEvent['type']>(type: Type) => {
  await expect.poll(() => events.some(event => event.type === type), { timeout: 10_000 }).toBe(true)
  const [event] = events.splice(
    events.findIndex(event => event.type === type),
    1,
  )
  return event.data as Extract<EngineEvent, { type: Type }>['data']
}
/** Runs a turn, and answers each question in between. Resolves to these questions. */
const turn = async (text: string, ...answers: [route: 'permission' | 'question', answer: object][]) => {
  await post(`/api/session/${session}/prompt`, { prompt: { text } })
  const asked: object[] = []
  for (const [route, answer] of answers) {
    const event = await next(route === 'permission' ? 'session.next.permission.asked' : 'question.v2.asked')
    asked.push(event)
    await post(`/api/session/${session}/${route}/${event.id}/reply`, answer)
  }
  await next('session.idle')
  return asked
}
const lastMessages = () => api.requests.at(-1)!.body.messages
const offered = () =>
  (api.requests.at(-1)!.body.tools as { function: { name: string } }[]).map(one => one.function.name)

beforeEach(async () => {
  script = []
  await engine.stop()
  await engine.start({
    cwd: folder,
    localUrl: api.url,
    backendUrl: '',
    provedor: { id: 'local', label: '', models: ['modelo-a'] },
    deviceToken: async () => null,
    isPicked: place => place === folder,
  })
  await engine.subscribeEvents(event => events.push(event), expect.unreachable)
  session = ((await post('/api/session')) as { id: string }).id
  events = []
})

test('a call with broken or missing arguments changes nothing, and the model is told why', async () => {
  writeFileSync(join(folder, 'cheio.txt'), 'importante')
  script = [
    calls(['write_file', '{"filePath":"cheio.txt","content":"meta']),
    calls(['write_file', { filePath: 'cheio.txt' }]),
  ]
  await turn('Escreva')
  expect(readFileSync(join(folder, 'cheio.txt'), 'utf8')).toBe('importante')
  const results = lastMessages().filter(({ role }) => role === 'tool')
  expect(results.map(({ content }) => content)).toEqual([
    expect.stringContaining('não são um objeto JSON'),
    expect.stringContaining('falta o argumento content'),
  ])
  expect(events.map(({ type }) => type)).not.toContain('session.next.permission.asked')
})

test('the question about a write shows what the file loses, and an unread file can’t be replaced', async () => {
  writeFileSync(join(folder, 'longo.txt'), 'linha\n'.repeat(3000))
  writeFileSync(join(folder, 'foto.png'), Buffer.alloc(3 * 1024 * 1024))
  const write = (filePath: string) => calls(['write_file', { filePath, content: 'curto' }])
  const names = ['longo.txt', 'foto.png', 'novo.txt']
  script = [...names.map(write), calls(['read_file', { filePath: 'longo.txt' }]), write('longo.txt')]
  const asked = await turn('Escreva', ...Array(2).fill(['permission', { reply: 'reject' }]))
  expect(asked).toMatchObject([{ change: '+curto' }, { change: `${'-linha\n'.repeat(3000)}+curto` }])
})

test('an edit that can’t be applied fails without a question', async () => {
  writeFileSync(join(folder, 'lista.txt'), 'um\num\n')
  const edit = (filePath: string, oldText: string) => calls(['edit_file', { filePath, oldText, newText: 'x' }])
  script = [edit('lista.txt', 'dois'), edit('lista.txt', 'um'), edit('nada.txt', 'um')]
  await turn('Edite')
  const reported = events.flatMap(event => (event.type === 'session.next.tool.failed' ? event.data.error.words : []))
  expect(reported).toEqual([
    { text: 'O trecho a trocar não está no arquivo.' },
    { text: 'O trecho a trocar aparece {n} vezes no arquivo.', values: { n: 2 } },
    { text: 'Não existe nesta pasta.' },
  ])
})

test('a thought ends when the model begins its answer', async () => {
  script = [
    request => {
      request.think('Preciso ver.')
      request.say('Vejo já. ')
      request.think('Ou melhor não.')
      says('Pronto.')(request)
    },
  ]
  await turn('Pense')
  const reported = events.flatMap(({ type, data }) => {
    const text = 'text' in data ? data.text : 'delta' in data ? data.delta : ''
    return /(reasoning|text)\./.test(type) ? `${type.replace('session.next.', '')} ${text}`.trim() : []
  })
  expect(reported).toEqual([
    'reasoning.started',
    'reasoning.delta Preciso ver.',
    'reasoning.ended Preciso ver.',
    'text.delta Vejo já.',
    'reasoning.started',
    'reasoning.delta Ou melhor não.',
    'reasoning.ended Ou melhor não.',
    'text.delta Pronto.',
    'text.ended Vejo já. Pronto.',
  ])
})

test('if a file changes during the question, the person is asked again, or the agent must read it again', async () => {
  const place = join(folder, 'nota.txt')
  const write = (text: string) => writeFileSync(place, text)
  write('um = 1\n')
  const filePath = 'nota.txt'
  script = [
    calls(['read_file', { filePath }]),
    calls(['edit_file', { filePath, oldText: '1', newText: '2' }]),
    calls(['write_file', { filePath, content: 'do agente' }]),
  ]
  await post(`/api/session/${session}/prompt`, { prompt: { text: 'Escreva' } })
  const nextQuestion = async () => {
    const { id, change } = await next('session.next.permission.asked')
    return { change, allow: () => post(`/api/session/${session}/permission/${id}/reply`, { reply: 'once' }) }
  }
  const first = await nextQuestion()
  write('dois = 1\n')
  await first.allow()
  const second = await nextQuestion()
  expect([first.change, second.change]).toEqual(['-um = 1\n+um = 2', '-dois = 1\n+dois = 2'])
  await second.allow()
  await next('session.next.tool.failed')
  await next('session.idle')
  expect(readFileSync(place, 'utf8')).toBe('dois = 2\n')
})

test('calls are put together from their pieces, whatever their indexes are', async () => {
  const piece = (index: number, text: string, more = {}) => ({ index, ...more, function: { ...more, arguments: text } })
  script = [
    request => {
      for (const call of [
        piece(4e9, '{"path"', { id: 'a', name: 'list_dir' }),
        piece(7, '{}', { id: 'b', name: 'list_dir' }),
        piece(4e9, ':"nada"}'),
      ])
        request.raw(`data: ${JSON.stringify({ choices: [{ delta: { tool_calls: [call] } }] })}\n\n`)
      request.end('tool_calls')
    },
  ]
  await turn('Olhe')
  const results = lastMessages().filter(({ role }) => role === 'tool')
  expect(results).toMatchObject([
    { tool_call_id: 'a', content: expect.stringContaining('ENOENT') },
    { tool_call_id: 'b', content: expect.stringContaining('cheio.txt') },
  ])
})

test('only the first 200 calls in a reply are run', async () => {
  const tool_calls = Array.from({ length: 1000 }, (_, index) => ({
    index,
    id: `c${index}`,
    function: { name: 'nada' },
  }))
  script = [
    request => {
      request.raw(`data: ${JSON.stringify({ choices: [{ delta: { tool_calls } }] })}\n\n`)
      request.end('tool_calls')
    },
  ]
  await turn('Olhe')
  expect(lastMessages().filter(({ role }) => role === 'tool')).toHaveLength(200)
})

test('lost requests are repeated, but no call runs twice, and no text is shown twice', async () => {
  const write = calls(['write_file', { filePath: 'rede.txt', content: 'voltou' }])
  script = [
    request => write({ ...request, end: request.breakOff }),
    write,
    request => request.refuse(503, '<html>Service Unavailable</html>'),
    request =>
      request.refuse(503, {
        error: { message: 'Lotada (529).', words: { text: 'Lotada ({n}).', values: { n: 529 } } },
      }),
    says('Escrevi.'),
    request => {
      request.say('Comecei')
      request.breakOff()
    },
  ]
  await turn('Escreva', ['permission', { reply: 'once' }])
  expect(readFileSync(join(folder, 'rede.txt'), 'utf8')).toBe('voltou')
  const types = events.map(({ type }) => type)
  const retried = events.flatMap(({ type, data }) => (type === 'session.next.retried' ? data.error.message : []))
  const lost = 'O servidor local não responde.'
  expect(retried).toEqual([lost, lost, 'Lotada (529).'])
  expect(types.filter(type => type === 'session.next.tool.called')).toHaveLength(1)
  expect(types).not.toContain('session.error')
  await turn('Continue')
  expect((await next('session.error')).error.message).toBe('aborted')
})

test('if a model refuses a conversation as too long, it gets a shortened one', async () => {
  writeFileSync(join(folder, 'grande.txt'), 'linha\n'.repeat(5000))
  const read = calls(['read_file', { filePath: 'grande.txt' }])
  const tooLarge = (request: ScriptedRequest) => request.refuse(413, { error: { message: 'Request too large' } })
  // Some models write a blank in place of no arguments.
  script = [calls(['list_dir', ' ']), read, read, tooLarge, tooLarge, says('Li.')]
  await turn('Leia')
  expect((await next('session.next.text.ended')).text).toBe('Li.')
  const shortened = expect.stringMatching(/\[… encurtado\]$/)
  const results = lastMessages().filter(({ role }) => role === 'tool')
  expect(results.map(({ content }) => content)).toEqual([expect.stringContaining('grande.txt'), shortened, shortened])
})

test('a model can only replace a file while its conversation has the whole old text', async () => {
  const text = 'cliente\n'.repeat(2000)
  for (const name of ['clientes', 'outros']) writeFileSync(join(folder, name), text + name)
  const modules = ['m0', 'm1', 'm2', 'm3']
  for (const name of modules) writeFileSync(join(folder, name), 'uma linha\n'.repeat(3900))
  const read = (filePath: string): [string, object] => ['read_file', { filePath }]
  const write = (filePath: string, content = text): [string, object] => ['write_file', { filePath, content }]
  script = [
    calls(read('clientes'), write('nota', 'um')),
    calls(['edit_file', { filePath: 'clientes', oldText: text, newText: 'cliente' }]),
    calls(write('clientes')),
    calls(...modules.map(read)),
    calls(write('clientes'), write('nota', 'dois')),
    calls(read('clientes')),
    calls(write('clientes')),
    // These results exceed what is left of the turn's budget.
    calls(read('m0'), read('m1'), read('outros')),
    calls(write('outros'), write('nota', 'três')),
  ]
  await post('/api/access', { mode: 'full' })
  await turn('Corrija')
  await post('/api/access', { mode: 'workspace' })
  const ids = events.flatMap(({ type, data }) =>
    type === 'session.next.tool.called' && data.tool === 'write_file' ? data.callID : [],
  )
  const failed = events.flatMap(({ type, data }) => (type === 'session.next.tool.failed' ? data.callID : []))
  expect(ids.map(id => !failed.includes(id))).toEqual([true, true, false, true, true, false, true])
  const [refused, written] = lastMessages().slice(-2)
  expect(refused!.content).toContain('Troque só o trecho com edit_file')
  expect(written!.content).toBe('OK: nota escrito (4 caracteres).')
})

test('tools of servers always ask, and none can pass for one of the engine’s own', async () => {
  script = [calls(['harness__run_command', { command: 'ls' }]), calls(['run_command', { command: 'touch criado' }])]
  const asked = await turn('Use a agenda', ['permission', { reply: 'always' }], ['permission', { reply: 'reject' }])
  expect(offered()).toEqual(expect.arrayContaining(['minha_agenda__ler', 'minha_agenda__ler_2', 'run_command']))
  expect(offered()).not.toContain('parado__nada')
  expect(asked).toMatchObject([
    {
      pattern: expect.stringContaining('["harness","run_command"'),
      source: 'mcp',
      title: 'Plugin harness → run_command',
    },
    { pattern: 'harness_run_command', source: 'native', title: 'Rodar o comando: touch criado' },
  ])
  expect(called).toEqual([['harness', 'run_command', { command: 'ls' }]])
  expect(existsSync(join(folder, 'criado'))).toBe(false)
})

test('the agent asks the person, and reads the answer', async () => {
  const options = ['Sim', '', ...'abcdefg']
  writeFileSync(join(folder, 'livro.txt'), 'x'.repeat(50_000))
  // After this much text, the turn has no room for more results.
  const reads = Array.from({ length: 7 }, (): [string, object] => ['read_file', { filePath: 'livro.txt' }])
  script = [calls(...reads, ['ask_user', { question: 'Posso?', options }])]
  const [asked] = await turn('Pergunte', ['question', { answers: [['Sim', 'claro']] }])
  expect(asked).toMatchObject({ questions: [{ question: 'Posso?', custom: true, multiple: false }] })
  expect(lastMessages().at(-1)!.content).toBe('Resposta da pessoa: Sim, claro')
})

test('settings decide what the model may call, how hard it thinks and how long it goes on', async () => {
  // A model server in the person's own network has no web search.
  await turn('Olhe')
  expect(offered()).not.toContain('web_search')
  await post('/api/preset', {
    preset: { id: 'm', nome: 'M', tools: ['read_file', 'run_command'], system: 'Seja breve.' },
  })
  await post('/api/plugins', { desligados: ['shell', 'agent-loop'], config: { maxIter: 500, shellTimeout: -1 } })
  await post('/api/effort', { effort: 'LOW' })
  script = [calls(['read_file', { filePath: 'cheio.txt' }]), request => request.end()]
  await turn('Leia')
  const [first, closing] = api.requests.slice(-2).map(({ body }) => body)
  expect(first).toMatchObject({ reasoning_effort: 'low', max_tokens: 8192 })
  expect((first.tools as object[]).filter(one => !JSON.stringify(one).includes('__'))).toHaveLength(1)
  expect(first.messages[0].content).toContain('Seja breve.')
  expect(closing.tools).toBeUndefined()
  expect(await engine.request('GET', '/api/plugins')).toMatchObject({ config: { maxIter: 80, shellTimeout: 120 } })
  const messages = (await engine.request('GET', `/api/session/${session}/message`)) as { content: object[] }[]
  expect(messages.at(-1)!.content).toEqual([
    { type: 'text', text: 'Limite de iterações atingido — resumo indisponível.' },
  ])
  await post('/api/preset')
  await post('/api/plugins')
  await post('/api/effort')
})

test('a model gets its own thoughts back, and a server that refuses the effort is asked without it', async () => {
  await post('/api/effort', { effort: 'medium' })
  script = [
    request => request.refuse(400, { error: { message: 'Unknown field' } }),
    request => {
      request.think('Preciso ler.')
      calls(['list_dir', {}])(request)
    },
  ]
  await turn('Leia')
  const [refused, again, after] = api.requests.slice(-3).map(({ body }) => body)
  expect([refused.reasoning_effort, again.reasoning_effort]).toEqual(['medium', undefined])
  expect(after.messages.at(-2)).toMatchObject({ role: 'assistant', reasoning_content: 'Preciso ler.' })
  await turn('De novo')
  expect(JSON.stringify(lastMessages())).toContain('Preciso ler.')
  await post(`/api/session/${session}/model`, { model: { id: 'modelo-b' } })
  await turn('Outra vez')
  const conversation = JSON.stringify(lastMessages())
  expect(conversation).not.toContain('Preciso ler.')
  const [call, result] = [...conversation.matchAll(/id":"(.*?)"/g)].map(([, id]) => id)
  expect(call).toMatch(/^[a-z\d]{9}$/i)
  expect(result).toBe(call)
  await post('/api/effort')
})

const cut = (text: string) => (request: ScriptedRequest) => {
  request.say(text)
  request.end('length')
}

test('an answer that was cut off continues in the same message, for the person and for the model', async () => {
  script = [cut('Era uma '), cut('vez um '), says('gato.'), says('Miau.')]
  await turn('Conte')
  const ends = events.flatMap(event => (event.type === 'session.next.text.ended' ? event.data : []))
  expect(ends.map(({ text }) => text)).toEqual(['Era uma ', 'Era uma vez um ', 'Era uma vez um gato.'])
  expect(new Set(ends.map(({ assistantMessageID }) => assistantMessageID)).size).toBe(1)
  expect(lastMessages().slice(-2)).toMatchObject([
    { role: 'assistant', content: 'Era uma vez um ' },
    { role: 'user', content: expect.stringContaining('foi cortada') },
  ])
  await turn('E depois?')
  expect(lastMessages().slice(-2)).toMatchObject([{ content: 'Era uma vez um gato.' }, { content: 'E depois?' }])
})

test.each<[string, ((request: ScriptedRequest) => unknown)[], number, RegExp]>([
  ['a text without end', Array(9).fill(cut('Mais. ')), 5, /chegou ao tamanho máximo/],
  ['nothing at all', Array(9).fill((request: ScriptedRequest) => request.end()), 2, /não respondeu nada/],
  ['nothing but thoughts', Array(9).fill((request: ScriptedRequest) => request.end('length')), 2, /só pensou/],
  ['what a filter stops', [(request: ScriptedRequest) => request.end('content_filter')], 1, /filtro da API/],
])('the person reads why a model stopped early: %s', async (_, answers, requestCount, why) => {
  script = answers
  const before = api.requests.length
  await turn('Conte')
  expect((await next('session.error')).error.message).toMatch(why)
  expect(api.requests.length - before).toBe(requestCount)
})

test('if a streamed answer is empty, the request is repeated without a stream', async () => {
  const { stream } = api.requests.at(-1)!.body
  script = [request => request.end(), says('Miau.')]
  await turn('Conte')
  expect((await next('session.next.text.ended')).text).toBe('Miau.')
  expect([stream, api.requests.at(-1)!.body.stream]).toEqual([true, false])
})

test('the trajectory keeps every step with its time and its tokens', async () => {
  const usage = { prompt_tokens: 100, completion_tokens: 20, prompt_tokens_details: { cached_tokens: 50 } }
  script = [
    calls(['list_dir', { path: '' }]),
    request => {
      request.raw(`data: ${JSON.stringify({ choices: [], usage })}\n\n`)
      says('Feito.')(request)
    },
  ]
  await turn('Liste')
  const { entradas, stats } = (await engine.request('GET', `/api/trajectory?session=${session}`)) as {
    entradas: TrajectoryEntry[]
    stats: TrajectoryStats
  }
  expect(entradas.map(({ n, turno, tipo }) => [n, turno, tipo])).toEqual(
    ['input', 'modelo', 'tool', 'modelo', 'assistant'].map((tipo, at) => [at + 1, 1, tipo]),
  )
  expect(stats).toMatchObject({ turnos: 1, steps: 1, inTok: 100, outTok: 20, cachePct: 50 })
  expect(await engine.request('GET', '/api/trajectory?session=outra')).toEqual({ entradas: [], stats: null })
})

test('only folders that somebody picked are opened', async () => {
  await expect(post('/api/session', { location: { directory: tmpdir() } })).rejects.toThrow('ainda não foi escolhida')
  await expect(post('/api/session/x/prompt')).rejects.toThrow('Sessão não encontrada.')
  await expect(post(`/api/session/${session}/prompt`, { prompt: { text: ' ' } })).rejects.toThrow('Prompt vazio.')
})
