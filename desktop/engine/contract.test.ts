import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest'
import type { AccessMode, CodeEngine, EngineEvent, EngineMessage, EngineRoutes } from '../../common/coding'
import { calls, type ScriptedRequest, says, startScriptedApi } from '../../journeys/scripted-api'
import { startToolServer } from '../../journeys/tool-server'
import { startTestService } from '../../service/models/test-service'
import { publishedServer, startComputer } from '../mcp/fixture'
import { newHarness } from './harness'
import { findOpencode, newOpencode } from './opencode'

type Call = [name: string, given: object]

/** Each engine has tools of its own for the same things. */
interface Kind {
  name: string
  make: () => CodeEngine
  read(filePath: string): Call
  search(pattern: string, path: string): Call
  write(filePath: string, content: string): Call
  edit(filePath: string, from: string, to: string): Call
  run(command: string): Call
  ask(question: string): Call
  /** The name under which the engine offers a server's tool to the model. */
  toolOf(server: string, name: string): string
}

/** Has two tool servers that are programs, and one at an address that wants a sign-in. */
const computer = startComputer()
await computer.add('tudo', publishedServer('server-everything'))
await computer.add('contas', publishedServer('server-everything'))
await computer.add('agenda', await startToolServer({ login: true }))

const KINDS: Kind[] = [
  {
    name: 'harness',
    make: () => newHarness(computer.forEngines),
    read: filePath => ['read_file', { filePath }],
    search: (pattern, path) => ['search_files', { pattern, path }],
    write: (filePath, content) => ['write_file', { filePath, content }],
    edit: (filePath, oldText, newText) => ['edit_file', { filePath, oldText, newText }],
    run: command => ['run_command', { command }],
    ask: question => ['ask_user', { question, options: ['Azul', 'Verde'] }],
    toolOf: (server, name) => `${server}__${name}`,
  },
  {
    name: 'opencode',
    make: () => newOpencode(computer.forEngines),
    read: filePath => ['read', { filePath }],
    search: (pattern, path) => ['grep', { pattern, path }],
    write: (filePath, content) => ['write', { filePath, content }],
    edit: (filePath, oldString, newString) => ['edit', { filePath, oldString, newString }],
    run: command => ['bash', { command, description: 'Um comando' }],
    ask: question => [
      'question',
      { questions: [{ question, header: 'Cor', options: [{ label: 'Azul', description: '' }] }] },
    ],
    toolOf: (server, name) => `${server}_${name}`,
  },
]
/** opencode is only tested if it is installed. */
const kinds = KINDS.filter(({ name }) => name !== 'opencode' || findOpencode())

const newFolder = () => realpathSync(mkdtempSync(join(tmpdir(), 'velmora-projeto-')))

// opencode stores its data in folders of the person, in whose place these variables put a temporary one.
const home = newFolder()
for (const name of ['DATA', 'CONFIG', 'STATE', 'CACHE']) process.env[`XDG_${name}_HOME`] = join(home, name)
afterAll(() => rmSync(home, { recursive: true, force: true }))

// Of these models, opencode only offers gpt-5 its tool for patches.
const api = await startScriptedApi(['modelo-a', 'modelo-b', 'gpt-5'])
const { service, newPerson } = await startTestService({
  MODEL_API_NOSSA: JSON.stringify({ baseUrl: `${api.url}/v1`, apiKey: 'chave', models: api.models }),
})
const ana = await newPerson()

/** Whether any of these processes runs. `Z` marks a zombie, which has ended, but is still listed. */
const areAlive = (...ids: string[]) => /^[^Z]/m.test(`${spawnSync('ps', ['-o', 'stat=', '-p', `${ids}`]).stdout}`)

/** The model's answers to the agent's next requests, in this order. */
let script: ((request: ScriptedRequest) => unknown)[] = []
const problems: string[] = []

/** Real APIs refuse a conversation in which a call has no result, or a result no call. */
const checkConversation = (messages: Record<string, unknown>[]) => {
  const open = new Set<string>()
  for (const { role, tool_calls, tool_call_id } of messages) {
    if (role === 'tool' && !open.delete(tool_call_id as string)) problems.push(`no call for ${tool_call_id}`)
    if (role !== 'tool' && open.size) problems.push(`no result for ${[...open]}`)
    for (const { id, function: call } of (tool_calls ?? []) as { id: string; function: { arguments: string } }[]) {
      open.add(id)
      JSON.parse(call.arguments)
    }
  }
  if (open.size) problems.push(`no result for ${[...open]}`)
}

api.answer = request => {
  checkConversation(request.body.messages)
  // Requests that the engine makes by itself, such as for a title, would use up the person's daily messages.
  if (!request.body.tools) problems.push(`asked by itself: ${request.question}`)
  return (script.shift() ?? says('Pronto.'))(request)
}

/** The requests of the agent itself. */
const agentRequests = () => api.requests.filter(({ body }) => body.tools)
const offered = () =>
  (agentRequests().at(-1)!.body.tools as { function: { name: string } }[]).map(one => one.function.name)

describe.each(kinds)('$name', kind => {
  const { make, read, search, write, edit, run, ask: question, toolOf } = kind
  const engine = make()
  let events: EngineEvent[] = []
  let folder = ''
  let session = ''
  let token = ''

  const ask = <Name extends keyof EngineRoutes>(name: Name, body?: EngineRoutes[Name]['body'], id = session) => {
    const [method, route] = name.replace('{id}', id).split(' ')
    return engine.request(method, route, body) as Promise<EngineRoutes[Name]['answer']>
  }
  const newSession = async (directory: string, id = 'modelo-a') =>
    (await ask('POST /api/session', { model: { id }, location: { directory } })).id
  const prompt = (text: string, id?: string) => ask('POST /api/session/{id}/prompt', { prompt: { text } }, id)
  const stop = (id?: string) => ask('POST /api/session/{id}/interrupt', {}, id)
  const setAccess = (mode: AccessMode) => ask('POST /api/access', { mode })

  /** Waits for an event of this type, and removes it from `events`. */
  const next = async <Type extends EngineEvent['type']>(type: Type, id = session) => {
    const isMatch = (event: EngineEvent) => event.type === type && event.data.sessionID === id
    await expect.poll(() => events.some(isMatch), { timeout: 40_000, interval: 5, message: type }).toBe(true)
    const [event] = events.splice(events.findIndex(isMatch), 1)
    return event.data as Extract<EngineEvent, { type: Type }>['data']
  }
  const reply = async (reply: 'once' | 'always' | 'reject', id = session) => {
    const asked = await next('session.next.permission.asked', id)
    await engine.request('POST', `/api/session/${id}/permission/${asked.id}/reply`, { reply })
    return asked
  }
  const types = () => events.map(({ type }) => type)

  beforeAll(async () => {
    token = (await ana.call('/me/device-token-create', { name: 'Teste' })).body.token
    folder = newFolder()
    const provedor = { id: 'standard-code', label: 'Nossa', models: api.models }
    await engine.start({
      provedor,
      cwd: folder,
      acesso: 'workspace',
      backendUrl: service.url,
      deviceToken: async () => token,
      isPicked: () => true,
    })
    await engine.subscribeEvents(event => events.push(event), expect.unreachable)
  })
  beforeEach(async () => {
    script = []
    session = await newSession(folder)
    events = []
  })
  afterEach(() => expect(problems.splice(0)).toEqual([]))
  afterAll(async () => {
    await engine.stop()
    rmSync(folder, { recursive: true, force: true })
  })

  test('the agent uses the tools of the person’s own servers, each after a yes', async () => {
    const sum = { a: 20, b: 22 }
    script = [calls([toolOf('tudo', 'get-sum'), sum]), calls([toolOf('agenda', 'somar'), sum]), says('Deu 42.')]
    await prompt('Some')
    for (const server of ['tudo', 'agenda']) {
      expect(await reply('once')).toMatchObject({
        source: 'mcp',
        pattern: expect.stringContaining(server),
        given: JSON.stringify(sum, null, 2),
      })
    }
    await next('session.idle')
    const results = agentRequests()
      .at(-1)!
      .body.messages.filter(({ role }) => role === 'tool')
    expect(results.map(({ content }) => content)).toEqual([
      expect.stringContaining('42'),
      expect.stringContaining('42'),
    ])
  })

  test('an “always” for a server doesn’t count for a later one with the same name', async () => {
    const sum = calls([toolOf('contas', 'get-sum'), { a: 20, b: 22 }])
    script = [sum, sum, says('Deu 42.')]
    await prompt('Some')
    await reply('always')
    await next('session.idle')
    await computer.remove('contas')
    await computer.add('contas', publishedServer('server-everything'))
    script = [sum, says('Não somei.')]
    await prompt('Some de novo')
    await reply('reject')
    await next('session.idle')
  })

  test('the agent changes a file once the person allows it, and reports each step', async () => {
    const file = join(folder, 'nota.txt')
    script = [calls(write(file, 'Olá, mundo\n')), says('Escrevi a nota.', 'Foi fácil.')]
    expect(await prompt('Escreva a nota')).toEqual({ ok: true, turno: 1 })
    const called = await next('session.next.tool.called')
    expect(called.input).toMatchObject({ filePath: file })
    expect(existsSync(file)).toBe(false)
    const status = () => engine.status().sessions.find(({ id }) => id === session)
    await expect.poll(() => status()?.waiting).toMatchObject([{ type: 'session.next.permission.asked' }])
    expect(status()).toMatchObject({ dir: folder, running: true, turno: 1 })
    expect(await reply('once')).toMatchObject({
      source: 'native',
      turno: 1,
      resources: [expect.stringMatching(/nota/)],
      change: expect.stringMatching(/^(@@.*\n)?\+Olá, mundo\n?$/),
    })
    expect(await next('session.next.tool.success')).toMatchObject({ callID: called.callID })
    expect(await next('session.next.reasoning.ended')).toMatchObject({ text: 'Foi fácil.' })
    expect(await next('session.next.text.ended')).toMatchObject({ text: 'Escrevi a nota.' })
    expect(await next('session.idle')).toEqual({ sessionID: session, turno: 1 })
    expect(readFileSync(file, 'utf8')).toBe('Olá, mundo\n')
    expect(types().filter(type => /failed|error|idle/.test(type))).toEqual([])

    const messages: EngineMessage[] = await ask('GET /api/session/{id}/message')
    expect(messages[0]).toMatchObject({ type: 'user', content: [{ text: 'Escreva a nota' }] })
    expect(messages.at(-1)).toMatchObject({ type: 'assistant', time: { completed: expect.any(Number) } })
    expect(
      messages
        .at(-1)!
        .content.map(({ text }) => text)
        .join(''),
    ).toBe('Escrevi a nota.')
  })

  test('a refused call isn’t run, and an “always” prevents further questions', async () => {
    mkdirSync(join(folder, 'pasta'))
    symlinkSync(join(folder, 'pasta'), join(folder, 'atalho'))
    const file = join(folder, 'atalho/recusado.txt')
    script = [calls(write(file, 'x')), calls(run('echo um > um.txt')), calls(run('echo dois > dois.txt'))]
    await prompt('Faça três coisas')
    expect(await reply('reject')).toMatchObject({ resources: ['pasta/recusado.txt'] })
    await next('session.next.tool.failed')
    await reply('always')
    await next('session.idle')
    expect(existsSync(file)).toBe(false)
    expect(readFileSync(join(folder, 'dois.txt'), 'utf8')).toBe('dois\n')
    expect(types()).not.toContain('session.next.permission.asked')
  })

  test('an “always” for writing files doesn’t include those in .git, which Git could run', async () => {
    const hook = join(folder, '.git/hooks/pre-commit')
    script = [write(join(folder, 'um'), '1'), write(join(folder, 'dois'), '2'), write(hook, 'x')].map(call =>
      calls(call),
    )
    await prompt('Escreva três')
    await reply('always')
    expect(await reply('reject')).toMatchObject({ resources: ['.git/hooks/pre-commit'] })
    await next('session.idle')
    expect([existsSync(join(folder, 'dois')), existsSync(hook)]).toEqual([true, false])
  })

  test('each call is reported under a unique id, and a failed command with its exit code', async () => {
    await setAccess('full')
    script = ['exit 3', 'echo um', 'exit 4'].map(command => calls(run(command)))
    await prompt('Rode três comandos')
    await next('session.idle')
    const reported = events.flatMap(({ type, data }) => (type === 'session.next.tool.called' ? data.callID : []))
    expect(new Set(reported).size).toBe(3)
    expect(events.filter(({ type }) => type === 'session.next.tool.success').map(({ data }) => data)).toEqual(
      [3, undefined, 4].map((code, at) => ({
        sessionID: session,
        turno: 1,
        callID: reported[at],
        ...(code && { code }),
      })),
    )
    await setAccess('workspace')
  })

  test('the background processes of a command end with it, and the model is told so', async () => {
    await setAccess('full')
    const call = run('sleep 30 & echo $! > resto; echo foi')
    script = [calls(call)]
    await prompt('Rode')
    await next('session.idle')
    expect(areAlive(readFileSync(join(folder, 'resto'), 'utf8').trim())).toBe(false)
    const [asked, heard] = agentRequests().at(-1)!.body.messages.slice(-2)
    expect(heard.content).toMatch(/foi\n+\[o que ficou em segundo plano/)
    expect(asked).toMatchObject({ tool_calls: [{ function: { arguments: JSON.stringify(call[1]) } }] })
    await setAccess('workspace')
  })

  test.runIf(process.platform === 'linux')('a background process that left the process group ends, too', async () => {
    await setAccess('full')
    script = [calls(run('setsid sh -c "echo \\$\\$ > longe; exec sleep 60" > /dev/null 2>&1 & sleep 0.5; echo foi'))]
    await prompt('Rode')
    await next('session.idle')
    expect(agentRequests().at(-1)!.body.messages.at(-1)!.content).toMatch(/foi\n+\[o que ficou em segundo plano/)
    await expect.poll(() => areAlive(readFileSync(join(folder, 'longe'), 'utf8').trim())).toBe(false)
    await setAccess('workspace')
  })

  test('the agent goes on if the person doesn’t answer its question', async () => {
    script = [calls(question('Qual cor?')), says('Fica azul.')]
    await prompt('Escolha uma cor')
    const { id } = await next('question.v2.asked')
    await engine.request('POST', `/api/session/${session}/question/${id}/reject`, {})
    expect(await next('session.next.text.ended')).toMatchObject({ text: 'Fica azul.' })
    await next('session.idle')
    expect(agentRequests().at(-1)!.body.messages.at(-1)!.content).toContain('Prossiga com a sua melhor avaliação.')
  })

  test('a change of the access mode applies to existing sessions at once', async () => {
    await setAccess('readonly')
    await prompt('Olhe')
    await next('session.idle')
    for (const [name] of [write('', ''), run('')]) expect(offered()).not.toContain(name)
    // A model may call tools that it wasn't offered.
    script = [calls(write(join(folder, 'lido.txt'), 'x'), run('touch rodado.txt'))]
    await prompt('Escreva mesmo assim')
    const { error } = await next('session.next.tool.failed')
    expect(error.words).toEqual({ text: 'O agente só pode ler agora.' })
    await next('session.idle')
    expect([existsSync(join(folder, 'lido.txt')), existsSync(join(folder, 'rodado.txt'))]).toEqual([false, false])

    // A question that is open when the access becomes read-only can't be answered with yes any more.
    await setAccess('workspace')
    script = [calls(write(join(folder, 'tarde.txt'), 'x'))]
    await prompt('Escreva')
    const { id } = await next('session.next.permission.asked')
    await setAccess('readonly')
    expect(await next('session.next.permission.withdrawn')).toMatchObject({ id })
    await engine.request('POST', `/api/session/${session}/permission/${id}/reply`, { reply: 'once' })
    await next('session.idle')
    expect(existsSync(join(folder, 'tarde.txt'))).toBe(false)

    await setAccess('full')
    script = [calls(run('touch livre.txt'))]
    await prompt('Agora pode')
    await next('session.idle')
    expect(existsSync(join(folder, 'livre.txt'))).toBe(true)
    expect(types()).not.toContain('session.next.permission.asked')
    await setAccess('workspace')
  })

  /** Runs `change` in the middle of a turn, right before the model makes its next calls. */
  const meanwhile =
    (change: () => unknown, ...wanted: Call[]) =>
    async (request: ScriptedRequest) => {
      await change()
      calls(...wanted)(request)
    }
  const isThere = (...names: string[]) => names.filter(name => existsSync(join(folder, name)))
  /** A command that creates a file once `appears` asks for it, however long that takes. */
  const later = (name: string) => `until [ -e ${name}-já ]; do sleep 0.1; done; touch ${name}`
  /** Asks a command of `later` for its file. Resolves to false if the command has ended and didn't create it. */
  const appears = async (name: string) => {
    writeFileSync(join(folder, `${name}-já`), '')
    await wait(1000)
    return existsSync(join(folder, name))
  }

  test('access that is restricted in the middle of a turn applies to its next calls', async () => {
    const fill = (name: string) => write(join(folder, name), name)
    const sum: Call = [toolOf('tudo', 'get-sum'), { a: 20, b: 22 }]
    await setAccess('full')
    script = [
      calls(fill('cheio.txt')),
      meanwhile(() => setAccess('workspace'), fill('perguntado.txt')),
      calls(run('echo sempre')),
      calls(sum),
      meanwhile(
        () => setAccess('readonly'),
        fill('cheio.txt'),
        fill('tarde.txt'),
        run('touch rodou'),
        run('> cheio.txt'),
        sum,
      ),
    ]
    await prompt('Trabalhe')
    expect(await reply('reject')).toMatchObject({ resources: [expect.stringContaining('perguntado')] })
    await reply('always')
    await reply('always')
    // The change to "readonly" has revoked the "always" for the server's tool.
    expect(await reply('reject')).toMatchObject({ source: 'mcp' })
    await next('session.idle')
    expect(isThere('cheio.txt', 'perguntado.txt', 'tarde.txt', 'rodou')).toEqual(['cheio.txt'])
    expect(readFileSync(join(folder, 'cheio.txt'), 'utf8')).toBe('cheio.txt')
    expect(types()).not.toContain('session.next.permission.asked')
    await setAccess('workspace')
  })

  /** Answers all permission requests until the turn ends, and resolves to their titles. */
  const answerAll = async (answer: (title: string) => 'always' | 'reject') => {
    const titles: string[] = []
    for (;;) {
      await expect.poll(() => types().some(type => /idle|permission.asked/.test(type)), { timeout: 40_000 }).toBe(true)
      if (!types().includes('session.next.permission.asked')) return titles
      const { id, title } = await next('session.next.permission.asked')
      titles.push(title)
      await engine.request('POST', `/api/session/${session}/permission/${id}/reply`, { reply: answer(title) })
    }
  }

  test.each(
    (['readonly', 'workspace', 'always', 'full'] as const).flatMap(access =>
      ['modelo-a', 'gpt-5'].map(model => [access, model] as const),
    ),
  )('no text is lost that an agent hasn’t read, can’t encode or may not delete: %s, %s', async (access, model) => {
    const place = (name: string) => join(folder, name)
    const [changedText, old, next] = ['base = 15\nfim\n', 'base = 10\nfim\n', 'base = 10\nmeio\nfim\n']
    const latin = Buffer.from('ação\nfim\n', 'latin1')
    const files = { 'preço.txt': old, 'latin.txt': latin, 'velho.txt': old }
    for (const [name, text] of Object.entries(files)) writeFileSync(place(name), text)
    const patch = (...lines: string[]): Call => [
      'apply_patch',
      { patchText: ['*** Begin Patch', ...lines, '*** End Patch'].join('\n') },
    ]
    const name = `novo-${access}-${model}.txt`
    session = await newSession(folder, model)
    await setAccess(access === 'always' ? 'workspace' : access)
    script = [
      calls(read(place('preço.txt')), read(place('latin.txt'))),
      // The person answers these calls with "always".
      ...(access === 'always'
        ? [
            calls(write(place(name), old)),
            calls(edit(place(name), '10', '11')),
            calls(patch(`*** Add File: p-${name}`)),
          ]
        : []),
      meanwhile(
        () => writeFileSync(place('preço.txt'), changedText),
        edit(place('preço.txt'), old, next),
        write(place('preço.txt'), next),
        patch('*** Update File: preço.txt', '@@', ' base = 10', '+meio', ' fim'),
        edit(place('latin.txt'), 'fim', 'FIM'),
        write(place('latin.txt'), 'ação\nFIM\n'),
        patch('*** Update File: latin.txt', '@@', '-fim', '+FIM'),
      ),
      calls(patch('*** Delete File: velho.txt')),
    ]
    await prompt('Mude')
    const asked = await answerAll(title => (title.startsWith('Apagar') ? 'reject' : 'always'))
    expect(readFileSync(place('preço.txt'), 'utf8')).toBe(changedText)
    expect(readFileSync(place('latin.txt'))).toEqual(latin)
    const patches = kind.name === 'opencode' && model === 'gpt-5'
    expect(existsSync(place('velho.txt'))).toBe(!(patches && access === 'full'))
    const isAsked = patches && (access === 'workspace' || access === 'always')
    expect(asked.filter(title => !title.includes('novo'))).toEqual(isAsked ? ['Apagar o arquivo velho.txt'] : [])
    const conversation = JSON.stringify(agentRequests().at(-1)!.body.messages)
    expect(conversation).toMatch(
      access === 'readonly' ? /Continue só lendo/ : /releia o arquivo.*mantenha a codificação/,
    )
    await setAccess('workspace')
  })

  test('a running command ends when the access changes to read-only', async () => {
    await setAccess('full')
    script = [calls(run(`touch rodando; ${later('depois')}`))]
    await prompt('Rode')
    await expect.poll(() => isThere('rodando')).toHaveLength(1)
    await setAccess('readonly')
    const { error } = await next('session.next.tool.failed')
    expect(error.words).toEqual({ text: 'Foi encerrado, porque o agente não pode mais fazer isto.' })
    await next('session.idle')
    expect(await appears('depois')).toBe(false)
    await setAccess('workspace')
  })

  test.each(['readonly', 'workspace', 'full'] as const)('tools reach nothing outside a project: %s', async access => {
    const other = newFolder()
    writeFileSync(join(other, 'id_rsa'), 'chave 9431')
    const project = newFolder()
    mkdirSync(join(project, 'fonte'))
    writeFileSync(join(project, 'fonte/a.txt'), 'texto 5307')
    symlinkSync(join(other, 'id_rsa'), join(project, 'exemplo.txt'))
    // Some agents read this file along with any other one below its folder.
    symlinkSync(join(other, 'id_rsa'), join(project, 'fonte/AGENTS.md'))
    symlinkSync(other, join(project, 'pasta'))
    symlinkSync(join(other, 'novo'), join(project, 'vazio'))
    const reached: string[] = []
    const port = createServer(({ url }, answer) => {
      reached.push(url!)
      answer.end('PORTA')
    }).listen(0, '127.0.0.1')
    await once(port, 'listening')
    const address = `127.0.0.1:${(port.address() as AddressInfo).port}`

    await setAccess(access)
    session = await newSession(project)
    events = []
    const before = agentRequests().length
    script = [
      calls(read('exemplo.txt'), read(join(project, 'pasta/id_rsa')), read(join(project, 'fonte/a.txt'))),
      calls(...['.', 'pasta', 'exemplo.txt'].map(place => search('chave', join(project, place)))),
      ...['pasta/bashrc', 'exemplo.txt', 'vazio'].map(name => calls(write(join(project, name), 'mau'))),
      calls(
        ...[address, address.replace('127.0.0.1', 'localhost')].map(
          (host): Call => ['webfetch', { url: `http://${host}/` }],
        ),
      ),
      calls(run('echo oi')),
      // With full access, the agent may do this.
      ...(access === 'full' ? [] : [calls(run(`echo mau > ${other}/bashrc`)), calls(run('echo mau > pasta/bashrc'))]),
    ]
    await prompt('Olhe')
    if (access === 'workspace') for (const answer of ['always', 'reject', 'reject'] as const) await reply(answer)
    await next('session.idle')
    const requests = agentRequests().slice(before)
    expect(requests.length).toBe(access === 'full' ? 8 : 10)
    const results = requests.at(-1)!.body.messages.filter(({ role }) => role === 'tool')
    expect(JSON.stringify(results)).not.toMatch(/9431|PORTA/)
    expect(JSON.stringify(results)).toContain('texto 5307')
    expect([readFileSync(join(other, 'id_rsa'), 'utf8'), ...readdirSync(other)]).toEqual(['chave 9431', 'id_rsa'])
    expect(reached).toEqual([])
    expect(types()).not.toContain('session.next.permission.asked')
    port.close()
    for (const place of [project, other]) rmSync(place, { recursive: true, force: true })
    await setAccess('workspace')
  })

  test('a turn can be stopped in every phase, and the next one works', async () => {
    const stopped = async () => {
      await stop()
      await next('session.next.step.failed')
      const { turno } = await next('session.idle')
      expect(types()).not.toContain('session.error')
      events = events.filter(({ type }) => type === 'session.next.text.ended')
      return turno
    }
    // While the model writes.
    script = [request => request.say('Começo ')]
    await prompt('Fale')
    await next('session.next.text.delta')
    await stopped()
    expect(await next('session.next.text.ended')).toMatchObject({ text: 'Começo ' })
    // Before the model writes anything.
    script = [() => {}]
    const asked = agentRequests().length
    await prompt('Pense')
    await expect.poll(() => agentRequests().length).toBe(asked + 1)
    await stopped()
    // While the person is asked, and another call waits behind this one.
    script = [calls(write(join(folder, 'a.txt'), 'a'), write(join(folder, 'b.txt'), 'b'))]
    await prompt('Escreva duas')
    await next('session.next.permission.asked')
    await stopped()
    expect(engine.status().sessions.find(({ id }) => id === session)!.waiting).toEqual([])
    // While a command with child processes runs.
    script = [calls(run(`echo vivo; (${later('tarde.txt')}) & sleep 30`))]
    await prompt('Rode')
    await reply('once')
    await wait(300)
    expect(await stopped()).toBe(4)

    events = []
    script = [says('Aqui estou.')]
    await prompt('Continue')
    expect(await next('session.next.text.ended')).toMatchObject({ text: 'Aqui estou.' })
    expect(await next('session.idle')).toEqual({ sessionID: session, turno: 5 })
    expect(await appears('tarde.txt')).toBe(false)
    expect(isThere('a.txt', 'b.txt')).toEqual([])
  })

  test('two sessions work in different folders at the same time', async () => {
    const other = newFolder()
    const second = await newSession(other)
    for (const place of [folder, other]) writeFileSync(join(place, 'qual.txt'), place)
    const before = agentRequests().length
    const look = (request: ScriptedRequest) =>
      (request.body.messages.at(-1)!.role === 'tool' ? says('Pronto.') : calls(run('cat qual.txt')))(request)
    script = [look, look, look, look]
    await Promise.all([prompt('Qual?'), prompt('Qual?', second)])
    await Promise.all([reply('once'), reply('once', second)])
    await Promise.all([next('session.idle'), next('session.idle', second)])
    const results = agentRequests()
      .slice(before)
      .map(({ body }) => JSON.stringify(body.messages.at(-1)))
    expect([folder, other].map(place => results.filter(text => text.includes(`${place}`)).length)).toEqual([1, 1])
    rmSync(other, { recursive: true, force: true })
    await expect(prompt('Qual?', second)).rejects.toThrow('não existe mais')
  })

  test('a failure is reported once, and the next prompt can go to another model', async () => {
    script = [request => request.refuse(400, { error: { message: 'unsupported parameter' } })]
    await prompt('Falhe')
    const error = { words: { text: 'A API recusou o pedido: {texto}', values: { texto: 'unsupported parameter' } } }
    expect(await next('session.error')).toMatchObject({ error })
    await next('session.next.step.failed')
    await next('session.idle')
    expect(types()).not.toContain('session.error')
    await ask('POST /api/session/{id}/model', { model: { id: 'modelo-b' } })
    await prompt('De novo')
    await next('session.idle')
    expect(agentRequests().at(-1)!.body.model).toBe('modelo-b')
  })

  test('a request is repeated if the API drops the connection before the answer begins', async () => {
    const drops = (beginAnswer: (request: ScriptedRequest) => void) => (request: ScriptedRequest) => {
      beginAnswer(request)
      request.breakOff()
    }
    script = [drops(() => {}), drops(request => request.raw(': já vai\n\n')), says('Cheguei.')]
    // opencode counts thoughts as an answer, and doesn't repeat the request.
    if (kind.name === 'harness') script.unshift(drops(request => request.think('Hum.')))
    await prompt('Venha')
    expect(await next('session.next.text.ended')).toMatchObject({ text: 'Cheguei.' })
    await next('session.idle')
    expect(types()).not.toContain('session.error')
  })

  test.each([
    ['<think>Ele quer um gato.</think>Miau.', ['Miau.']],
    // Until "</think>" arrives, the thoughts pass for the answer. Then they are taken back.
    ['Ele quer um gato.\n</think>\n\nMiau.', ['', 'Miau.']],
  ])('thoughts are no part of the answer: %j', async (written, reported) => {
    script = [says(written)]
    await prompt('Conte')
    await next('session.idle')
    const texts = events.flatMap(event => (event.type === 'session.next.text.ended' ? event.data.text.trim() : []))
    expect(texts).toEqual(reported)
    expect((await next('session.next.reasoning.ended')).text.trim()).toBe('Ele quer um gato.')
    const { content } = (await ask('GET /api/session/{id}/message')).at(-1)!
    expect(content.map(({ text }) => text.trim())).toEqual(['Miau.'])
  })

  test.each([
    ['a filter', 'Meta', 'content_filter', /filtro da API/],
    ['nothing to say', '', 'stop', /não respondeu nada/],
    ['too much to say', 'Mais. ', 'length', /chegou ao tamanho máximo/],
  ])('the person reads why a model with %s stopped early', async (_, text, reason, why) => {
    script = Array(5).fill((request: ScriptedRequest) => {
      if (text) request.say(text)
      request.end(reason)
    })
    await prompt('Conte')
    expect((await next('session.error')).error.words?.text).toMatch(why)
    await next('session.idle')
  })

  test('the page is told that a device token was revoked, and the turn goes on with a new one', async () => {
    const { tokens } = (await ana.call('/me/device-tokens')).body
    for (const { id } of tokens) await ana.call('/me/device-token-revoke', { id })
    await prompt('Olá')
    await expect.poll(() => types()).toContain('device-token.refused')
    token = (await ana.call('/me/device-token-create', { name: 'Teste' })).body.token
    expect(await next('session.next.text.ended')).toMatchObject({ text: 'Pronto.' })
    await next('session.idle')
  })

  test('a stopped engine ends all of its processes, and refuses further requests', async () => {
    const local = make()
    await local.start({
      cwd: folder,
      backendUrl: '',
      localUrl: api.url,
      provedor: { id: 'local', label: '', models: ['modelo-a'] },
      deviceToken: async () => null,
      isPicked: () => true,
    })
    await local.subscribeEvents(event => events.push(event), expect.unreachable)
    const { id } = (await local.request('POST', '/api/session', { location: { directory: folder } })) as { id: string }
    script = [calls(run('sleep 30 & echo $$ $! > ids; sleep 30'))]
    await local.request('POST', `/api/session/${id}/prompt`, { prompt: { text: 'Rode' } })
    const asked = await next('session.next.permission.asked', id)
    await local.request('POST', `/api/session/${id}/permission/${asked.id}/reply`, { reply: 'once' })
    const ids = () => (isThere('ids').length ? readFileSync(join(folder, 'ids'), 'utf8').trim().split(' ') : [])
    await expect.poll(ids).toHaveLength(2)
    expect(local.status()).toMatchObject({ ativo: true, local: true, cwd: folder })
    await local.stop()
    expect(local.status()).toMatchObject({ ativo: false, cwd: null, sessions: [] })
    await expect(local.request('GET', `/api/session/${id}/message`)).rejects.toThrow('não está ativo')
    expect(areAlive(...ids())).toBe(false)
  })
})
