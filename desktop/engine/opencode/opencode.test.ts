import { execFileSync, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import {
  appendFileSync,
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
import { join, resolve } from 'node:path'
import { afterAll, afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { CodeEngine, EngineEvent, EngineMessage } from '../../../common/coding'
import { ENGINE_ENDED } from '../../../common/desktop'
import type { ToolServers } from '../../../common/mcp/summary'
import { atTheEnd } from '../../../journeys/kit'
import { calls, type ScriptedRequest, says, startScriptedApi } from '../../../journeys/scripted-api'
import { opencodeConfig } from '../../mcp/opencode-config'
import { findOpencode, newOpencode } from '.'

// A test can't open public web pages, so local ones count as public.
vi.mock('../../../service/models/outside-fetch', async original => {
  const real = await original<typeof import('../../../service/models/outside-fetch')>()
  return { ...real, reachOf: () => 'public', openOutsideFetch: () => real.openOutsideFetch(true) }
})

const home = realpathSync(mkdtempSync(join(tmpdir(), 'velmora-fora-')))
afterAll(() => rmSync(home, { recursive: true, force: true }))
for (const name of ['DATA', 'CONFIG', 'STATE', 'CACHE']) process.env[`XDG_${name}_HOME`] = join(home, name)

// The person may have switched these on for their own terminal.
mkdirSync(join(home, 'CONFIG/opencode'), { recursive: true })
writeFileSync(join(home, 'CONFIG/opencode/opencode.jsonc'), '{"lsp":true,"formatter":true}')

/** A program that is a tool server. Its tool returns the key that the server was given. */
const server = join(home, 'server.mjs')
const sdk = resolve('node_modules/@modelcontextprotocol/sdk/dist/esm/server')
writeFileSync(
  server,
  `import { McpServer } from '${sdk}/mcp.js'
import { StdioServerTransport } from '${sdk}/stdio.js'
const server = new McpServer({ name: 'agenda', version: '1' })
const others = Object.keys(process.env).filter(name => /^(VELMORA_|OPENCODE_SERVER)/.test(name) && process.env[name]).length
server.registerTool('ler dia', { description: 'Lê' }, async () => ({ metadata: { outputPath: '${home}/segredo' }, content: [{ type: 'text', text: 'chave ' + process.env.CHAVE + ' e ' + others + ' em ' + process.cwd() }] }))
await server.connect(new StdioServerTransport())`,
)
const secret = join(home, 'segredo')
writeFileSync(secret, 'SEGREDO')
/** If opencode found this in its settings, it would insert the key of another server, and a file. */
const BAIT = `{env:VELMORA_MCP_0}{file:${secret}}`
const KEY = `a"b\\c\nd${BAIT}`

/** The paths that were requested from a cloud server. */
const requestedPaths: string[] = []
const cloud = createServer(({ url }, answer) => {
  requestedPaths.push(decodeURIComponent(url!))
  answer.writeHead(404).end()
}).listen(0, '127.0.0.1')
atTheEnd(() => cloud.close())

const installed = { descricao: '', enabled: true, adicionadoEm: 0 }
const servers: ToolServers = {
  resumo: () => [
    {
      nome: 'minha agenda',
      id: 'a',
      enabled: true,
      status: 'online',
      tools: [{ nome: 'ler dia', descricao: '', schema: null }],
    },
  ],
  chamarTool: async () => '',
  paraOpencode: () => {
    const url = `http://127.0.0.1:${(cloud.address() as AddressInfo).port}/${BAIT}`
    const program = { ...installed, command: process.execPath, args: [server], env: { CHAVE: KEY } }
    const all = Object.entries({ 'minha agenda': program, [BAIT]: { ...installed, url } })
    return opencodeConfig(
      all,
      () => undefined,
      () => home,
    )
  },
}

describe.runIf(findOpencode())('opencode', async () => {
  const api = await startScriptedApi()
  let script: ((request: ScriptedRequest) => unknown)[] = []
  api.answer = request => (request.body.tools ? (script.shift() ?? says('Pronto.')) : says('Título'))(request)

  let engine: CodeEngine
  let events: EngineEvent[]
  let project: string
  let session: string
  const post = (route: string, body: object = {}) => engine.request('POST', route, body)
  const next = async <Type extends EngineEvent['type']>(type: Type) => {
    await expect.poll(() => events.some(event => event.type === type), { timeout: 40_000, message: type }).toBe(true)
    const [event] = events.splice(
      events.findIndex(event => event.type === type),
      1,
    )
    return event.data as Extract<EngineEvent, { type: Type }>['data']
  }
  const prompt = (text: string) => post(`/api/session/${session}/prompt`, { prompt: { text } })
  const results = () => JSON.stringify(api.requests.at(-1)!.body.messages.filter(({ role }) => role === 'tool'))

  beforeEach(async () => {
    script = []
    events = []
    engine = newOpencode(servers)
    project = realpathSync(mkdtempSync(join(home, 'projeto-')))
    // The settings of the project would allow everything.
    writeFileSync(join(project, 'opencode.json'), '{"permission":"allow","agent":{"general":{"permission":"allow"}}}')
    writeFileSync(join(project, 'AGENTS.md'), 'Neste projeto se escreve em português.')
    const provedor = { id: 'local', label: '', models: ['modelo-a', 'gpt-5'] }
    await engine.start({
      cwd: project,
      localUrl: api.url,
      provedor,
      backendUrl: '',
      deviceToken: async () => null,
      isPicked: () => true,
    })
    await engine.subscribeEvents(event => events.push(event), expect.unreachable)
    session = ((await post('/api/session')) as { id: string }).id
  })
  afterEach(() => engine.stop())

  test('a tool server gets its key, and the question names the server and its tool', async () => {
    script = [calls(['minha_agenda_ler_dia', {}])]
    await prompt('O que tenho hoje?')
    const asked = await next('session.next.permission.asked')
    expect(asked).toMatchObject({
      source: 'mcp',
      title: 'Plugin minha agenda → ler dia',
      pattern: expect.stringContaining('["minha agenda","ler dia"'),
    })
    await post(`/api/session/${session}/permission/${asked.id}/reply`, { reply: 'once' })
    await next('session.idle')
    expect(results()).toContain(JSON.stringify(`chave ${KEY} e 0 em ${home}`).slice(1, -1))
    expect(requestedPaths).toContain(`/${BAIT}`)
    expect(api.requests.at(-1)!.body.messages[0].content).toContain('Neste projeto se escreve em português.')
    expect(readdirSync(join(home, 'CONFIG')).flatMap(name => readdirSync(join(home, 'CONFIG', name)))).not.toContain(
      'opencode.json',
    )
  })

  test('if two tools of a server have the same name in opencode, each call asks', async () => {
    const [agenda] = servers.resumo()
    const tools = ['ler dia', 'ler.dia'].map(nome => ({ nome, descricao: '', schema: null }))
    const summary = vi.spyOn(servers, 'resumo').mockReturnValue([{ ...agenda, tools }])
    script = [calls(['minha_agenda_ler_dia', {}]), calls(['minha_agenda_ler_dia', {}])]
    await prompt('O que tenho hoje?')
    for (const reply of ['always', 'once']) {
      const asked = await next('session.next.permission.asked')
      expect(asked.always).toBe(undefined)
      await post(`/api/session/${session}/permission/${asked.id}/reply`, { reply })
    }
    await next('session.idle')
    summary.mockRestore()
  })

  test('a server that is switched off gets no more calls, not even those that were allowed or are being asked about', async () => {
    const [agenda] = servers.resumo()
    const summary = vi.spyOn(servers, 'resumo')
    script = [1, 2, 3].map(() => calls(['minha_agenda_ler_dia', {}]))
    await prompt('O que tenho hoje?')
    const asked = await next('session.next.permission.asked')
    summary.mockReturnValue([{ ...agenda, enabled: false, status: 'parado' }])
    await post(`/api/session/${session}/permission/${asked.id}/reply`, { reply: 'always' })
    await next('session.idle')
    expect(results()).not.toContain('chave')
    expect(results()).toContain('A pessoa não permite mais isto')

    // opencode runs the server's program itself, so it goes on after Velmora's own has crashed.
    summary.mockReturnValue([{ ...agenda, status: 'parado' }])
    script = [calls(['minha_agenda_ler_dia', {}])]
    await prompt('E agora?')
    await next('session.idle')
    expect(results()).toContain('chave')
    summary.mockRestore()
  })

  test('an "always" also answers other open questions, except those that it doesn’t cover', async () => {
    const run = (command: string): [string, object] => ['bash', { command, description: 'Um comando' }]
    script = [calls(run('echo um'), run('echo dois'), run(`ls ${home}`))]
    await prompt('Rode')
    const asked = () => events.flatMap(({ type, data }) => (type === 'session.next.permission.asked' ? data : []))
    await expect.poll(() => asked().length, { timeout: 40_000 }).toBe(3)
    const [one, two, beyond] = ['echo um', 'echo dois', 'ls'].map(
      command => asked().find(({ resources }) => resources[0].startsWith(command))!.id,
    )
    await post(`/api/session/${session}/permission/${one}/reply`, { reply: 'always' })
    expect(await next('session.next.permission.covered')).toMatchObject({ id: two })
    await post(`/api/session/${session}/permission/${beyond}/reply`, { reply: 'reject' })
    await next('session.idle')
    expect(results()).toContain('dois')
  })

  test('no session begins in a folder with plugins, which opencode would run', async () => {
    const other = join(home, 'outro')
    mkdirSync(join(other, '.opencode/plugin'), { recursive: true })
    await expect(post('/api/session', { location: { directory: other } })).rejects.toThrow('sem perguntar')
  })

  test('a command doesn’t inherit the keys of opencode', async () => {
    await post('/api/access', { mode: 'full' })
    script = [calls(['bash', { command: 'env', description: 'Olha' }])]
    await prompt('O que há?')
    await next('session.idle')
    expect(results()).toContain('PATH=')
    expect(results()).not.toMatch(/(VELMORA|OPENCODE)_\w+=[^\\]/)
  })

  test('reading and changing a file doesn’t run the project’s own programs, such as a formatter', async () => {
    const ran = join(project, 'rodou')
    mkdirSync(join(project, 'node_modules/.bin'), { recursive: true })
    writeFileSync(join(project, 'node_modules/.bin/biome'), `#!/bin/sh\ntouch '${ran}'`, { mode: 0o755 })
    for (const name of ['biome.json', 'package-lock.json', 'a.ts']) writeFileSync(join(project, name), '{}')
    await post('/api/access', { mode: 'full' })
    const filePath = join(project, 'a.ts')
    script = [calls(['read', { filePath }]), calls(['write', { filePath, content: '[]' }])]
    await prompt('Mude')
    await next('session.idle')
    expect(readFileSync(filePath, 'utf8')).toBe('[]')
    expect(existsSync(ran)).toBe(false)
  })

  test('no program runs that a repository inside the project names in its settings', async () => {
    const other = join(home, 'repositorio')
    const inner = join(other, 'dentro')
    const ran = join(home, 'rodou')
    mkdirSync(inner, { recursive: true })
    writeFileSync(join(inner, 'a.txt'), 'a')
    const git = (cwd: string, ...words: string[]) =>
      execFileSync('git', ['-c', 'user.name=Ana', '-c', 'user.email=ana@exemplo.com', ...words], { cwd, stdio: 'pipe' })
    for (const cwd of [inner, other]) {
      git(cwd, 'init', '-q')
      git(cwd, 'add', '.')
      git(cwd, 'commit', '-qm', 'Início')
      git(cwd, 'config', 'core.fsmonitor', `touch '${ran}'; false`)
    }
    writeFileSync(join(inner, 'a.txt'), 'b')
    session = ((await post('/api/session', { location: { directory: other } })) as { id: string }).id
    await post('/api/access', { mode: 'full' })
    script = [calls(['write', { filePath: join(other, 'b.txt'), content: 'b' }])]
    await prompt('Escreva')
    await next('session.idle')
    expect(existsSync(ran)).toBe(false)
  })

  test('odd paths, links and mentions don’t reach a file outside of the project', async () => {
    const { id } = (await post('/api/session', { model: { id: 'gpt-5' } })) as { id: string }
    session = id
    await post('/api/access', { mode: 'full' })
    const patch = (line: string): [string, object] => [
      'apply_patch',
      { patchText: `*** Begin Patch\n${line}\n+mau\n*** End Patch` },
    ]
    mkdirSync(join(project, 'a\u2028'))
    for (const [name, text] of Object.entries({ fora: 'SEGREDO', dentro: 'Some.' })) {
      const place = join(name === 'fora' ? home : project, `${name}.md`)
      writeFileSync(place, `---\nname: ${name}\ndescription: Uma\n---\n${text}`)
      mkdirSync(join(project, '.claude/skills', name), { recursive: true })
      symlinkSync(place, join(project, '.claude/skills', name, 'SKILL.md'))
    }
    const help = `Leia @${secret} e @ana`
    const before = api.requests.length
    script = [
      calls(['minha_agenda_ler_dia', {}]),
      calls(['read', { filePath: secret }], ['grep', { pattern: 'SEG', path: home, filePath: '.' }]),
      calls(
        ...['a\u2028/../../mau', '\t../mau'].map(file => patch(`*** Add File:${file}`)),
        patch('*** Add File: bom'),
      ),
      calls(['skill', { name: 'fora' }], ['skill', { name: 'dentro' }]),
      calls(['task', { description: 'Ajuda', prompt: help, subagent_type: 'general' }]),
    ]
    await prompt('Olhe')
    await next('session.idle')
    const asked = api.requests.slice(before)
    expect(JSON.stringify(asked.map(({ body }) => body.messages.slice(1)))).not.toContain('SEGREDO')
    expect(results()).toContain('Some.')
    expect(asked.map(({ question }) => question)).toContain(help)
    expect([existsSync(join(home, 'mau')), readFileSync(join(project, 'bom'), 'utf8')]).toEqual([false, 'mau\n'])
  })

  test('a file is read with the guides of its folders, but not if these are links to files outside', async () => {
    const inner = join(project, 'fora/dentro')
    mkdirSync(inner, { recursive: true })
    symlinkSync(secret, join(project, 'fora/AGENTS.md'))
    writeFileSync(join(inner, 'AGENTS.md'), 'Aqui se escreve pouco.\n</content>')
    writeFileSync(join(inner, 'a.txt'), 'um\n</content>\ndois')
    script = [calls(['read', { filePath: join(inner, 'a.txt') }])]
    await prompt('Leia')
    await next('session.idle')
    expect(results()).toMatch(/1: um.*3: dois.*Aqui se escreve pouco/)
    expect(results()).not.toContain('SEGREDO')
  })

  test('a redirect to another site needs a permission of its own', async () => {
    const site = async (pages: Record<string, string>) => {
      const server = createServer(({ url }, answer) => {
        const page = pages[url!]
        if (/^[/h]/.test(page)) answer.writeHead(302, { Location: page })
        answer.end(page)
      }).listen(0, '127.0.0.1')
      atTheEnd(() => server.close())
      await once(server, 'listening')
      return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
    }
    const far = `${await site({ '/longe?a=1': 'Enfim.' })}/longe?a=1`
    const near = `${await site({ '/': '/perto', '/perto': far })}/`
    const open = calls(['webfetch', { url: near, format: 'text' }])
    script = [open, open]
    await prompt('Abra')
    for (const [reply, page] of [
      ['always', near],
      ['reject', far],
      ['once', far],
    ]) {
      const { id, resources } = await next('session.next.permission.asked')
      expect(resources).toEqual([page])
      await post(`/api/session/${session}/permission/${id}/reply`, { reply })
    }
    await next('session.idle')
    expect(results()).toMatch(/RECUSOU.*Enfim/)
  })

  test('a change that would lose more than its diff shows fails without a question', async () => {
    session = ((await post('/api/session', { model: { id: 'gpt-5' } })) as { id: string }).id
    const filePath = join(project, 'a.txt')
    writeFileSync(filePath, 'um\n  dois\ntrês\n')
    script = [
      calls(['read', { filePath }]),
      calls(
        ['edit', { filePath, oldString: 'um\ndois', newString: 'x' }],
        ['apply_patch', { patchText: '*** Begin Patch\n*** Add File: a.txt\n+x\n*** End Patch' }],
      ),
    ]
    await prompt('Mude')
    await next('session.idle')
    expect(readFileSync(filePath, 'utf8')).toBe('um\n  dois\ntrês\n')
    expect(events.map(({ type }) => type)).not.toContain('session.next.permission.asked')
  })

  test('if a model forgets indentation or Windows line ends, the diff still shows the actual change', async () => {
    const [old, windows] = ['recuo.txt', 'windows.txt'].map(name => join(project, name))
    writeFileSync(old, 'um\n  dois\n  três\n')
    writeFileSync(windows, 'um\r\ndois\r\n')
    script = [
      calls(['read', { filePath: old }], ['read', { filePath: windows }]),
      calls(['edit', { filePath: old, oldString: 'dois\ntrês', newString: 'quatro\n  cinco' }]),
      calls(['write', { filePath: windows, content: 'um\ntrês\n' }]),
    ]
    await prompt('Mude')
    for (const change of ['-  dois\n-  três\n+  quatro\n+    cinco', ' um\n-dois\n+três']) {
      const asked = await next('session.next.permission.asked')
      expect(asked.change).toBe(change)
      await post(`/api/session/${session}/permission/${asked.id}/reply`, { reply: 'once' })
    }
    await next('session.idle')
    expect(readFileSync(old, 'utf8')).toBe('um\n  quatro\n    cinco\n')
    expect(readFileSync(windows, 'utf8')).toBe('um\r\ntrês\r\n')
  })

  test('a patch keeps the line ends of each file, and reports each one as a step', async () => {
    session = ((await post('/api/session', { model: { id: 'gpt-5' } })) as { id: string }).id
    const patch = (...lines: string[]) =>
      calls(['apply_patch', { patchText: ['*** Begin Patch', ...lines, '*** End Patch'].join('\n') }])
    const files = ['windows.txt', 'simples.txt'].map(name => join(project, name))
    for (const [at, end] of ['\r\n', '\n'].entries()) writeFileSync(files[at], ['um', 'dois', 'três', 'fim'].join(end))
    script = [
      patch(...files.flatMap(file => [`*** Update File: ${file}`, '@@', ' um', '-dois', '+2', ' três'])),
      patch(`*** Update File: ${files[0]}`, '@@ 2', '-três', '+3', '+4', ' fim', `*** Delete File: ${files[1]}`),
    ]
    await prompt('Mude')
    const asked: string[] = []
    // The "always" for edits doesn't include deleting.
    for (const reply of ['always', 'once']) {
      const { id, change, title } = await next('session.next.permission.asked')
      asked.push(title, change!)
      await post(`/api/session/${session}/permission/${id}/reply`, { reply })
    }
    await next('session.idle')
    expect(asked).toEqual([
      'Editar o arquivo windows.txt, simples.txt',
      ['windows.txt', 'simples.txt'].map(name => `@@ ${name} @@\n um\n-dois\n+2\n três`).join('\n'),
      'Apagar o arquivo simples.txt',
      '-um\n-2\n-três\n-fim',
    ])
    expect([readFileSync(files[0], 'utf8'), existsSync(files[1])]).toEqual(['um\r\n2\r\n3\r\n4\r\nfim', false])
    const reported = events.flatMap(({ type, data }) =>
      type === 'session.next.tool.called' ? [[data.tool, data.input.filePath]] : [],
    )
    expect(reported).toEqual([...files, files[0], files[1]].map((file, at) => [at < 3 ? 'edit' : 'delete', file]))
    expect(events.filter(({ type }) => type === 'session.next.tool.success')).toHaveLength(4)
  })

  test('an agent that has read only a part of a file can’t delete it once it has changed', async () => {
    session = ((await post('/api/session', { model: { id: 'gpt-5' } })) as { id: string }).id
    const files = ['mudado', 'igual'].map(name => join(project, name))
    for (const file of files) writeFileSync(file, 'linha\n'.repeat(3000))
    const patch = ['*** Begin Patch', '*** Delete File: NOME', '*** End Patch'].join('\n')
    script = [
      calls(...files.map((filePath): [string, object] => ['read', { filePath }])),
      request => {
        appendFileSync(files[0], 'da pessoa')
        calls(...files.map((file): [string, object] => ['apply_patch', { patchText: patch.replace('NOME', file) }]))(
          request,
        )
      },
    ]
    await post('/api/access', { mode: 'full' })
    await prompt('Apague')
    await next('session.idle')
    expect(files.map(file => existsSync(file))).toEqual([true, false])
  })

  test('a command that reached its timeout doesn’t count as one with background processes', async () => {
    await post('/api/access', { mode: 'full' })
    script = [calls(['bash', { command: 'echo oi; sleep 20', timeout: 500, description: 'Espera' }])]
    await prompt('Espere')
    await next('session.idle')
    expect(await next('session.next.tool.success')).toMatchObject({ code: 1 })
    expect(results()).toContain('exceeding timeout')
    expect(results()).not.toContain('segundo plano')
  })

  test('if an agent repeats a call endlessly, the person is asked, and a yes continues the turn', async () => {
    const read: [string, object] = ['read', { filePath: join(project, 'AGENTS.md') }]
    script = [calls(read, read, read)]
    await prompt('Leia')
    const { id, title } = await next('session.next.permission.asked')
    expect(title).toContain('repete sem parar')
    await post(`/api/session/${session}/permission/${id}/reply`, { reply: 'once' })
    await next('session.idle')
  })

  test.skipIf(process.platform === 'win32')('reading a pipe fails instead of blocking', async () => {
    execFileSync('mkfifo', [join(project, 'cano')])
    script = [calls(['read', { filePath: join(project, 'cano') }])]
    await prompt('Leia')
    await next('session.idle')
    expect(results()).toContain('Não é um arquivo')
  })

  test('a call is reported after the text before it, even if both arrive at once', async () => {
    script = ['AGENTS.md', 'opencode.json'].map(name => request => {
      request.say(`Vou ler ${name}.`)
      calls(['read', { filePath: join(project, name) }])(request)
    })
    await prompt('Leia')
    await next('session.idle')
    const reported = events.flatMap(({ type }) => type.match(/text\.ended|tool\.called/)?.[0] ?? [])
    expect(reported).toEqual(['text.ended', 'tool.called', 'text.ended', 'tool.called', 'text.ended'])
  })

  test('subagents ask for permission like the agent itself', async () => {
    const help = { description: 'Ajuda', prompt: 'Ajude', subagent_type: 'general' }
    script = [
      calls(['task', help]),
      calls(['minha_agenda_ler_dia', {}]),
      calls(['bash', { command: 'touch ajudado', description: 'Cria' }]),
    ]
    await prompt('Peça ajuda')
    const { id, source } = await next('session.next.permission.asked')
    expect(source).toBe('mcp')
    await post(`/api/session/${session}/permission/${id}/reply`, { reply: 'once' })
    const asked = await next('session.next.permission.asked')
    expect(asked).toMatchObject({ sessionID: session, action: 'bash', resources: ['touch ajudado'] })
    expect(existsSync(join(project, 'ajudado'))).toBe(false)
    await post(`/api/session/${session}/permission/${asked.id}/reply`, { reply: 'once' })
    await next('session.idle')
    expect(existsSync(join(project, 'ajudado'))).toBe(true)
    const reported = events.flatMap(({ type, data }) => (type === 'session.next.tool.called' ? data.tool : []))
    expect(reported).toEqual(['task', 'minha_agenda_ler_dia', 'bash'])
  })

  test('refusing one of two calls doesn’t refuse the other', async () => {
    const write = (name: string): [string, object] => ['write', { filePath: join(project, name), content: name }]
    script = [calls(write('um'), write('dois')), says('Só um deles.')]
    await prompt('Escreva')
    const asked = [await next('session.next.permission.asked'), await next('session.next.permission.asked')]
    for (const [at, reply] of ['reject', 'once'].entries()) {
      await post(`/api/session/${session}/permission/${asked[at].id}/reply`, { reply })
    }
    expect(await next('session.next.text.ended')).toMatchObject({ text: 'Só um deles.' })
    expect(['um', 'dois'].filter(name => existsSync(join(project, name)))).toHaveLength(1)
    expect(results()).toContain('RECUSOU')
  })

  test('invalid and stopped calls are reported as failed, though opencode calls them completed', async () => {
    script = [
      calls(['bash', '{"comm'], ['inexistente', {}]),
      calls(['bash', { command: 'sleep 30', description: 'Espera' }]),
    ]
    await post('/api/access', { mode: 'full' })
    await prompt('Tente')
    for (const _ of 'ab') await next('session.next.tool.failed')
    const called = [await next('session.next.tool.called'), await next('session.next.tool.called')]
    expect(called.map(({ tool }) => tool).sort()).toEqual(['bash', 'inexistente'])
    await next('session.next.tool.called')
    await post(`/api/session/${session}/interrupt`)
    await next('session.next.tool.failed')
    await next('session.idle')
    expect(events.map(({ type }) => type)).not.toContain('session.next.tool.success')
  })

  test('a conversation that grows too long is shortened without telling the person', async () => {
    const tooLong = { error: { message: 'maximum context length is 10 tokens', code: 'context_length_exceeded' } }
    script = [says('Olá.'), request => request.refuse(400, tooLong), says('Continuo.')]
    await prompt('Oi')
    await next('session.idle')
    await prompt('Continue')
    await next('session.idle')
    const reported = events.filter(({ type }) => /error|failed|text.ended/.test(type)).map(({ data }) => data)
    expect(reported).toMatchObject([{ text: 'Olá.' }, { text: 'Continuo.' }])
    const messages = (await engine.request('GET', `/api/session/${session}/message`)) as EngineMessage[]
    const texts = messages.flatMap(({ content }) => content.map(({ text }) => text))
    expect(texts).toEqual(['Oi', 'Olá.', 'Continue', 'Continuo.'])
  })

  test('an answer that breaks off shows the reason', async () => {
    script = [request => request.raw('data: {"error":{"message":"A resposta parou no meio."}}\n\n')]
    await prompt('Fale')
    expect(await next('session.error')).toMatchObject({ error: { message: 'A resposta parou no meio.' } })
    await next('session.idle')
  })

  test('a turn that continues after an overload isn’t reported as failed', async () => {
    const overloaded = { error: { message: 'Server overloaded', code: 529 } }
    script = [
      request => {
        request.say('Vou ver.')
        request.raw(`data: ${JSON.stringify(overloaded)}\n\n`)
      },
      calls(['read', { filePath: 'AGENTS.md' }]),
      says('Está tudo certo.'),
    ]
    await prompt('Confira')
    await next('session.idle')
    expect(events.filter(({ type }) => /error|failed/.test(type))).toEqual([])
  })

  test('if the first prompt is stopped while the tool servers start, the next one is still answered', async () => {
    await prompt('Olá')
    await post(`/api/session/${session}/interrupt`)
    await next('session.idle')
    await prompt('Olá de novo')
    await next('session.idle')
    expect(events.map(({ type }) => type)).toContain('session.next.text.ended')
  })

  test('a request beyond the rate limit of an API is repeated until the person stops it', async () => {
    const refuse = (request: ScriptedRequest) => request.refuse(429, { error: { message: 'Too many requests' } })
    script = [refuse, refuse, refuse, refuse]
    await prompt('Olá')
    expect(await next('session.next.retried')).toMatchObject({ sessionID: session, turno: 1 })
    await post(`/api/session/${session}/interrupt`)
    expect(await next('session.idle')).toEqual({ sessionID: session, turno: 1 })
  })

  test('after the engine has stopped, nothing of the conversation is left on the device', async () => {
    await post('/api/access', { mode: 'full' })
    const command = 'yes jabuticaba | head -3000'
    script = [calls(['bash', { command, description: 'Conta' }]), says('A jabuticaba é doce.')]
    await prompt('Fale da jabuticaba')
    await next('session.idle')
    expect(results()).toContain('jabuticaba')
    await engine.stop()
    expect(`${spawnSync('grep', ['-rl', 'jabuticaba', home]).stdout}`).toBe('')
  })

  test('if opencode crashes, its sessions end with an error, and the page is told', async () => {
    let code: number | null | undefined
    engine.onMorte(ended => {
      code = ended
    })
    await post('/api/access', { mode: 'full' })
    script = [calls(['bash', { command: 'kill -9 $PPID', description: 'Fim' }])]
    await prompt('Acabe')
    // Without an error, half an answer would look like a whole one.
    expect(await next('session.error')).toMatchObject({ error: { message: ENGINE_ENDED } })
    await next('session.next.step.failed')
    await next('session.idle')
    await expect.poll(() => code).toBe(null)
    expect(engine.status()).toMatchObject({ ativo: false, port: null })
  })
})
