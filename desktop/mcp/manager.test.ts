import { mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { type AddressInfo, createServer as createTcpServer } from 'node:net'
import { dirname, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { atTheEnd, newGate } from '../../journeys/kit'
import { startToolServer } from '../../journeys/tool-server'
import { home, keychain, noKeychain, publishedServer, scriptedServer, startComputer } from './fixture'

test('published servers can be installed and called, and they run again after a restart', async () => {
  const { add, call, signIn, questions, data, forEngines } = startComputer()
  const folder = join(home, 'Área de trabalho')
  mkdirSync(folder)
  writeFileSync(join(folder, 'lista.txt'), 'pão e maçã')
  const files = await add('arquivos', publishedServer('server-filesystem', folder))
  expect(files.tools.map(({ nome }) => nome)).toContain('read_text_file')
  expect(questions[0].command).toContain(JSON.stringify(folder))
  expect(await call('arquivos', 'read_text_file', { path: join(folder, 'lista.txt') })).toContain('pão e maçã')

  await add('tudo', publishedServer('server-everything'))
  expect(await call('tudo', 'get-sum', { a: 2, b: 3 })).toContain('5')
  expect(await call('tudo', 'get-tiny-image', {})).toContain('"mimeType":"image/png"')
  expect(await forEngines.chamarTool('tudo', 'get-tiny-image', {})).toMatch(/"data":"\(\d+ bytes\)"/)

  signIn(null)
  const again = startComputer(data)
  await again.becomes('arquivos', 'online')
  await again.becomes('tudo', 'online')
  expect(again.questions).toEqual([])
})

test('each server has a working directory of its own, also after a restart', async () => {
  const { add, call, signIn, data } = startComputer()
  const notes = scriptedServer(`
    const notes = require('node:fs')
    notes.appendFileSync('notas', params.arguments.nota)
    say(id, text(process.cwd() + ' ' + notes.readFileSync('notas')))`)
  await add('a', notes)
  await add('../a', notes)
  const first = await call('a', 'fazer', { nota: 'um' })
  expect(first).toContain(data)
  expect(await call('../a', 'fazer', { nota: 'dois' })).not.toContain('um')
  signIn(null)
  const again = startComputer(data)
  await again.becomes('a', 'online')
  expect(await again.call('a', 'fazer', { nota: ' e três' })).toBe(`${first} e três`)
  // opencode starts the server in the same folder.
  expect(Object.values(again.forEngines.paraOpencode().env)).toContain(first.replace(' um', ''))
})

test('a server that prints rubbish, sends 10 MB or crashes does no harm', async () => {
  const { add, call, cancel, toggle, summaryOf, becomes } = startComputer()
  const rubbish = `process.stdout.write('Bem-vindo!\\nnull\\n[1]\\n{"a"\\n\\n{}\\n' + 'x'.repeat(13e6) + '\\n')`
  const calls = `
    if (params.arguments.muda) {
      tools.push({ name: 'desfazer' })
      console.log('{"jsonrpc":"2.0","method":"notifications/tools/list_changed"}')
    }
    if (params.arguments.morre) { console.error('Sem memória'); process.exit(3) }
    if (!params.arguments.espera) say(id, text('ã'.repeat(5e6)))`
  await add('torto', scriptedServer(calls, rubbish))
  expect(await call('torto', 'fazer', {})).toHaveLength(5e6)
  await call('torto', 'fazer', { muda: true })
  await vi.waitFor(async () => expect((await summaryOf('torto')).tools).toHaveLength(2))
  const waiting = call('torto', 'fazer', { espera: true }, 'a')
  await cancel('a')
  await expect(waiting).rejects.toThrow()
  const lost = call('torto', 'fazer', { espera: true })
  await expect(call('torto', 'fazer', { morre: true })).rejects.toThrow('servidor encerrou')
  await expect(lost).rejects.toThrow('servidor encerrou')
  await becomes('torto', 'parado')
  expect((await summaryOf('torto')).erro).toBe('Sem memória\n')
  await toggle('torto', true)
  await becomes('torto', 'online')
})

test.concurrent.each([
  [
    'is not there',
    { command: 'velmora-nowhere' },
    'instale o pacote',
    /ENOENT.* \| O comando não existe nesta máquina/,
  ],
  [
    'ends at once',
    {
      command: process.execPath,
      args: [
        '-e',
        `console.error('Falta a chave'); setTimeout(() => { console.error('Veja x.log'); process.exit(1) }, 200)`,
      ],
    },
    /^servidor encerrou \| Falta a chave\nVeja/,
    /^Falta a chave\nVeja/,
  ],
  [
    'never answers',
    { command: process.execPath, args: ['-e', 'setInterval(() => {}, 1000)'] },
    'esperando "initialize"',
    /^tempo esgotado/,
  ],
])(
  'the list shows why a server doesn’t start whose program %s',
  async (_, config, failure, erro) => {
    const { add, summaryOf } = startComputer()
    await expect(add('x', config)).rejects.toThrow(failure)
    expect(await summaryOf('x')).toMatchObject({ status: 'erro', enabled: true, erro: expect.stringMatching(erro) })
  },
  60_000,
)

test('a server is only installed after a yes, a program never under a cloud server’s name, nor the other way around', async () => {
  const computer = startComputer()
  const { add, list, remove, setNuvem } = computer
  computer.answer = false
  await expect(add('a', scriptedServer(''))).rejects.toThrow('instalação cancelada')
  expect(await list()).toEqual([])
  computer.answer = true
  await add('a', scriptedServer(''))
  const cloud = { nome: 'b', url: 'https://127.0.0.1:1/mcp' }
  await setNuvem([cloud, { ...cloud, nome: 'c', url: 'http://exemplo.com' }])
  expect((await list()).map(({ nome, nuvem, status }) => [nome, nuvem, status])).toEqual([
    ['a', false, 'online'],
    ['b', true, 'erro'],
  ])
  await expect(add('b', scriptedServer(''))).rejects.toThrow('já existe')
  await expect(add('a', { url: cloud.url })).rejects.toThrow('já existe')
  await remove('a')
  await setNuvem([])
  expect(await list()).toEqual([])
})

test('servers belong to the account that added them, and end when it signs out', async () => {
  const { add, list, signIn, becomes, call } = startComputer()
  await add('dela', scriptedServer(`say(id, text(String(process.pid)))`))
  const pid = Number(await call('dela', 'fazer', {}))
  signIn('rui')
  expect(await list()).toEqual([])
  await expect(call('dela', 'fazer', {})).rejects.toThrow('não está online')
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow())
  signIn(null)
  await expect(add('a', scriptedServer(''))).rejects.toThrow('entre na sua conta')
  signIn('ana')
  await becomes('dela', 'online')
})

/** Has the person answer all further questions with yes, once the returned function is called. */
const yesLater = (computer: ReturnType<typeof startComputer>) => {
  const { open, opened } = newGate()
  computer.answer = opened.then(() => true)
  return open
}

test('signing out closes an open question, and a late yes doesn’t count', async () => {
  const computer = startComputer()
  const { add, syncOrg, list, signIn, questions } = computer
  const { args } = scriptedServer('')
  const sayYes = yesLater(computer)
  const adding = add('a', scriptedServer(''))
  await vi.waitFor(() => expect(questions).toHaveLength(1))
  signIn(null)
  await vi.waitFor(() => expect(questions[0].signal?.aborted).toBe(true))
  // The person clicked right before the dialog closed.
  sayYes()
  await expect(adding).rejects.toThrow('instalação cancelada')

  signIn('ana')
  expect(await list()).toEqual([])
  const sayYesAgain = yesLater(computer)
  await syncOrg([distributed({ command: 'node', args })])
  await vi.waitFor(() => expect(questions).toHaveLength(2))
  signIn(null)
  sayYesAgain()
  signIn('ana')
  await vi.waitFor(() => expect(questions).toHaveLength(3))
})

const distributed = (fields: object) => ({
  nome: 'a',
  descricao: '',
  command: '',
  args: [],
  env: {},
  url: '',
  ...fields,
})

test('an organisation’s server only runs after a yes, and the person’s own returns when it is removed', async () => {
  const computer = startComputer()
  const { add, syncOrg, summaryOf, becomes, toggle, remove, questions, forEngines } = computer
  await add('a', scriptedServer('', 'process.title = "dela"'))
  const { args } = scriptedServer('')
  computer.answer = false
  await syncOrg([distributed({ command: 'node', args }), distributed({ nome: 'sh', command: 'sh' })])
  // The person's own server still runs. The organisation's hasn't started.
  expect(forEngines.paraOpencode().mcp).toEqual({})
  await toggle('a', false)
  await toggle('a', true)
  await vi.waitFor(async () =>
    expect(await summaryOf('a')).toMatchObject({ enabled: false, status: 'parado', org: true }),
  )
  const sayYes = yesLater(computer)
  // Switching the server while the question is open doesn't ask again.
  for (const on of [true, false, true]) await toggle('a', on)
  await vi.waitFor(() => expect(questions).toHaveLength(3))
  sayYes()
  await becomes('a', 'online')
  expect(questions).toHaveLength(3)
  await syncOrg([distributed({ command: 'node', args })])
  await toggle('a', false)
  await syncOrg([distributed({ command: 'node', args, env: { NODE_OPTIONS: '--require x' } })])
  await toggle('a', true)
  await vi.waitFor(() => expect(questions).toHaveLength(4))
  expect(questions[3].facts).toEqual([['Variáveis de ambiente', 'NODE_OPTIONS=--require x']])
  await expect(remove('a')).rejects.toThrow('não é removível')

  await syncOrg([])
  expect(await summaryOf('a')).toMatchObject({
    org: false,
    args: expect.arrayContaining([expect.stringContaining('dela')]),
  })
})

test('an organisation’s server has a new id after it was removed and added again', async () => {
  const { syncOrg, summaryOf } = startComputer()
  const idOf = async (fields: object) => {
    await syncOrg([distributed({ url: 'https://127.0.0.1:1/mcp', ...fields })])
    return (await summaryOf('a'))!.id
  }
  const before = await idOf({})
  expect(await idOf({ descricao: 'Notas' })).toBe(before)
  const first = await idOf({ addedAt: 1 })
  expect(await idOf({ addedAt: 1 })).toBe(first)
  expect(await idOf({ addedAt: 2 })).not.toBe(first)
})

test('a cloud server that is still connecting stays listed until the account’s list has it', async () => {
  let hangUp = () => {}
  const silent = createTcpServer(socket => {
    hangUp = () => socket.destroy()
  }).listen(0, '127.0.0.1')
  await vi.waitUntil(() => silent.address())
  const { add, summaryOf, setNuvem, list, signIn } = startComputer()
  const url = `https://127.0.0.1:${(silent.address() as AddressInfo).port}/mcp`
  const former = { nome: 'a', url: 'https://127.0.0.1:1/mcp' }
  await setNuvem([former])
  const adding = add('a', { url })
  await vi.waitFor(async () => expect(await summaryOf('a')).toMatchObject({ url, status: 'conectando' }))
  for (const lista of [[former], []]) await setNuvem(lista)
  expect(await summaryOf('a')).toMatchObject({ url, status: 'conectando' })
  void setNuvem([{ nome: 'a', url }])
  await setNuvem([])
  expect(await list()).toEqual([])
  silent.close()
  hangUp()
  await expect(adding).rejects.toThrow('desconectado')
  signIn(null)
})

/** The path of the server list of a computer's only account. */
const serverListPath = (data: string) => {
  const [account] = readdirSync(join(data, 'accounts'))
  return join(data, 'accounts', account, 'mcp-servers.json')
}

test('a keychain that is locked at the start, or an invalid entry, doesn’t lose the server list', async () => {
  const { data, add, signIn } = startComputer()
  await add('a', scriptedServer(''))
  signIn(null)
  let keys = noKeychain
  const locked = startComputer(data, {
    encrypt: text => keys.encrypt(text),
    decrypt: encrypted => keys.decrypt(encrypted),
  })
  expect(await locked.list()).toEqual([])
  await expect(locked.add('b', scriptedServer(''))).rejects.toThrow('chaveiro')
  keys = keychain
  await expect(locked.add('b', scriptedServer(''))).rejects.toThrow('chaveiro')
  locked.signIn(null)
  const again = startComputer(data)
  await again.becomes('a', 'online')
  again.signIn(null)

  writeFileSync(
    serverListPath(data),
    JSON.stringify({ servers: { x: null, y: { command: 'node', args: 1 }, a: scriptedServer('') } }),
  )
  const repaired = startComputer(data)
  expect((await repaired.list()).map(({ nome }) => nome)).toEqual(['a'])
  await repaired.add('b', scriptedServer(''))
  expect(readdirSync(dirname(serverListPath(data))).filter(name => name.startsWith('mcp-servers'))).toHaveLength(2)
})

test('keys are encrypted if there is a keychain, and an unreadable file is kept', async () => {
  const { data, add, signIn } = startComputer()
  await add('a', { ...scriptedServer(''), env: { API_KEY: 'segredo' } })
  const file = serverListPath(data)
  expect(readFileSync(file, 'utf8')).not.toContain('segredo')
  signIn(null)
  writeFileSync(file, '{"servers":')
  const again = startComputer(data)
  await again.add('b', scriptedServer(''))
  expect(readdirSync(dirname(file)).filter(name => name.startsWith('mcp-servers'))).toHaveLength(2)

  const unencrypted = startComputer(undefined, noKeychain)
  await unencrypted.add('a', { ...scriptedServer(''), env: { API_KEY: 'segredo' } })
  const path = serverListPath(unencrypted.data)
  expect(JSON.parse(readFileSync(path, 'utf8')).servers.a.env).toEqual({ API_KEY: 'segredo' })
  expect(statSync(path).mode & 0o777).toBe(0o600)
})

test('if a server offers no sign-in for programs, the person can paste a key', async () => {
  const server = createServer(async (request, response) => {
    const { id, method } = JSON.parse((await request.toArray()).join('') || '{}')
    if (request.headers.authorization !== 'Bearer chave') return response.writeHead(401).end()
    if (method === 'server/discover') return response.writeHead(400).end()
    response.writeHead(200, { 'Content-Type': 'application/json' }).end(JSON.stringify({ id, result: { tools: [] } }))
  }).listen(0, '127.0.0.1')
  atTheEnd(() => server.close())
  await vi.waitUntil(() => server.address())
  const { add, login, summaryOf, opened } = startComputer()
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp`
  await expect(add('a', { url })).rejects.toThrow('OAuth')
  expect(await summaryOf('a')).toMatchObject({
    status: 'erro',
    precisaAuth: true,
    erro: expect.stringContaining('OAuth'),
  })
  expect(opened).toEqual([])
  expect(await login('a', 'chave')).toMatchObject({ status: 'online', precisaAuth: false })

  // The same server, at an address that isn't safe for keys.
  const unsafe = { url: url.replace('127.0.0.1', '0.0.0.0') }
  await expect(add('b', { ...unsafe, token: 'chave' })).rejects.toThrow('https')
  expect(await summaryOf('b')).toBeUndefined()
  await expect(add('b', unsafe)).rejects.toThrow('https')
  expect(await summaryOf('b')).toMatchObject({ precisaAuth: false, erro: expect.stringContaining('https') })
})

test('two servers get their sign-ins one after the other, and again when their keys can’t be renewed', async () => {
  const [one, two] = await Promise.all([startToolServer({ login: true }), startToolServer({ login: true })])
  const { add, call, summaryOf, opened, data, signIn, forEngines } = startComputer()
  await Promise.all([add('um', { url: one.url }), add('dois', { url: two.url })])
  expect(opened).toHaveLength(2)
  expect(await call('um', 'somar', { a: 1, b: 2 })).toBe('3')
  one.tools.dobrar = { description: 'Dobra.', run: () => [] }
  await vi.waitFor(async () => {
    await one.announceTools()
    expect((await summaryOf('um')).tools.map(({ nome }) => nome)).toEqual(['somar', 'dobrar'])
  })
  one.login.keys.clear()
  expect(await call('um', 'somar', { a: 2, b: 2 })).toBe('4')
  expect(opened).toHaveLength(2)
  one.login.keys.clear()
  one.login.refreshTokens.clear()
  expect(await call('um', 'somar', { a: 3, b: 2 })).toBe('5')
  expect(opened).toHaveLength(3)

  const { mcp, env } = forEngines.paraOpencode()
  expect(mcp.um).toMatchObject({ type: 'remote', headers: { Authorization: 'Bearer {env:VELMORA_MCP_1}' } })
  expect(one.login.keys.has(env.VELMORA_MCP_1)).toBe(true)
  signIn(null)
  const again = startComputer(data)
  await again.becomes('um', 'online')
  expect(again.opened).toEqual([])
})
