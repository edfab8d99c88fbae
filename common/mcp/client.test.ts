import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { Readable } from 'node:stream'
import { expect, test } from 'vitest'
import { atTheEnd } from '../../journeys/kit'
import { startToolServer } from '../../journeys/tool-server'
import { newMcpClient } from './client'
import type { McpTool } from './summary'

/** A busy machine needs some seconds to read 10 MB. */
const client = (patience = 15_000) =>
  newMcpClient({ fetch, name: 'Velmora-Web', version: '1.0.0' }, { list: patience, call: patience })

interface Message {
  id?: number
  method: string
  params: Record<string, unknown> & { _meta?: Record<string, unknown> }
}
type Answer = (message: Message, answer: ServerResponse, asked: IncomingMessage) => unknown

const serve = async (answer: Answer) => {
  const server = createServer(async (asked, response) => {
    const body = (await asked.toArray()).join('')
    await answer(body ? JSON.parse(body) : { method: asked.method, params: {} }, response, asked)
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  atTheEnd(() => {
    server.closeAllConnections()
    server.close()
  })
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/mcp` }
}

const says = (answer: ServerResponse, body: unknown, status = 200) => {
  answer.writeHead(status, { 'Content-Type': 'application/json' })
  answer.end(JSON.stringify(body))
}

/** Answers the greeting as servers of older revisions do, and leaves all other messages to the test. */
const greets =
  (answer: Answer): Answer =>
  (message, response, asked) => {
    const { id, method } = message
    if (method === 'server/discover') return says(response, { error: { code: -32000, message: 'no session' } }, 400)
    if (method === 'initialize') return says(response, { id, result: { protocolVersion: '2025-06-18' } })
    if (method === 'notifications/initialized') return response.writeHead(202).end()
    return answer(message, response, asked)
  }

test('lists and runs tools, also after the server has forgotten the session', async () => {
  const server = await startToolServer()
  const mcp = client()
  const [somar] = await mcp.tools(server)
  expect(somar).toMatchObject({ nome: 'somar', schema: { properties: { a: { type: 'number' } } } })
  expect(await mcp.call(server, somar, { a: 2, b: 3 })).toBe('5')
  server.forgetSessions()
  expect(await mcp.call(server, somar, { a: 4, b: 3 })).toBe('7')
  expect(server.requests.filter(({ method }) => method === 'initialize')).toHaveLength(2)
})

test('asks a server of the newest revision without a greeting, and repeats arguments in headers', async () => {
  const seen: string[] = []
  const server = await serve(({ id, method, params }, answer, { headers }) => {
    const names = ['mcp-protocol-version', 'mcp-method', 'mcp-name', 'mcp-param-region', 'mcp-param-cidade']
    seen.push(names.map(name => headers[name]).join(' '))
    expect(params._meta?.['io.modelcontextprotocol/protocolVersion']).toBe('2026-07-28')
    if (method === 'server/discover') return says(answer, { id, result: {} })
    says(answer, { id, result: { content: [{ type: 'text', text: 'ok' }], resultType: 'complete' } })
  })
  const properties = { regiao: { 'x-mcp-header': 'Region' }, cidade: { 'x-mcp-header': 'Cidade' }, dias: {} }
  const tool = { nome: 'tempo', schema: { properties } }
  expect(await client().call(server, tool, { regiao: 'sul', cidade: 'São Paulo', dias: 2 })).toBe('ok')
  expect(seen).toEqual(['2026-07-28 server/discover   ', '2026-07-28 tools/call tempo sul =?base64?U8OjbyBQYXVsbw==?='])
})

test('finds the answer in a stream with other messages, however it is split', async () => {
  const server = await serve(
    greets(async ({ id }, answer) => {
      answer.writeHead(200, { 'Content-Type': 'text/event-stream' })
      const content = [
        { type: 'text', text: 'olá' },
        { type: 'image', data: 'x' },
      ]
      const lines = [
        ': hi',
        'data: no JSON',
        'data: {"method":"notifications/progress"}',
        `data: {"method":"ping","id":${id}}`,
        '{"log":"no field of an event"}',
        `data: ${JSON.stringify({ id, result: { content } })}`,
        '',
      ]
      for (const byte of Buffer.from(lines.join('\r\n'))) {
        answer.write(Buffer.of(byte))
        await null
      }
    }),
  )
  expect(await client().call(server, { nome: 'eco', schema: null }, {})).toBe('olá\n{"type":"image","data":"x"}')
})

test('listening fails while a server restarts, and ends if it announces nothing', async () => {
  const restarts = await serve(greets((_, answer) => answer.writeHead(503).end()))
  const { signal } = new AbortController()
  await expect(client().listen(restarts, signal)).rejects.toMatchObject({ reason: 'status' })
  const silent = await serve(greets((_, answer) => answer.writeHead(405).end()))
  expect(await client().listen(silent, signal)).toBe(false)
})

test('a result may have structured content without any text', async () => {
  const result = { content: [], structuredContent: { graus: 21 } }
  const server = await serve(greets(({ id }, answer) => says(answer, { id, result })))
  expect(await client().call(server, { nome: 'tempo', schema: null }, {})).toBe('{"graus":21}')
})

test('resumes a stream that the server closed while it was working', async () => {
  let working = 0
  const server = await serve(
    greets(({ id, method }, answer, { headers }) => {
      answer.writeHead(200, { 'Content-Type': 'text/event-stream' })
      if (method !== 'GET') {
        working = id!
        return answer.end('id: 7\nretry: 100\ndata:\n\n')
      }
      const text = `depois de ${headers['last-event-id']}`
      const result = { content: [{ type: 'text', text, annotations: { audience: ['user'] } }] }
      // One message on several `data:` lines.
      const message = JSON.stringify({ id: working, result }, null, 1)
      answer.end(`data: ${message.replaceAll('\n', '\ndata: ')}\n\n`)
    }),
  )
  expect(await client().call(server, { nome: 'eco', schema: null }, {})).toBe('depois de 7')
})

const endless = (answer: ServerResponse, piece: string) =>
  Readable.from(
    (function* () {
      for (;;) yield piece
    })(),
  ).pipe(answer)

test.each<[string, Answer, string]>([
  ['an endless response', (_, answer) => endless(answer, ' '.repeat(100_000)), 'respondeu mais do que'],
  [
    'a stream of other messages',
    (_, answer) => {
      answer.writeHead(200, { 'Content-Type': 'text/event-stream' })
      return endless(answer, `data: {"method":"x"}\n\n`.repeat(1000))
    },
    'respondeu mais do que',
  ],
  ['deeply nested JSON', (_, answer) => answer.end(`{"result":${'['.repeat(1e6)}`), 'respondeu mais do que'],
  ['millions of values', (_, answer) => answer.end(`{"result":[${'0,'.repeat(1e6)}0]}`), 'respondeu mais do que'],
  ['silence', () => {}, 'não respondeu a tempo'],
  ['a web page', (_, answer) => answer.end('<!doctype html>'), 'não responde um servidor MCP'],
  [
    'a cut stream',
    (_, answer) => answer.writeHead(200, { 'Content-Type': 'text/event-stream' }).end('data: {}\n'),
    'terminou antes',
  ],
  ['an error of its own', ({ id }, answer) => says(answer, { id, error: { message: 'Sem saldo' } }), 'Sem saldo'],
  [
    'a tool that fails',
    ({ id }, answer) => says(answer, { id, result: { isError: true, content: [{ text: 'Não há' }] } }),
    'Não há',
  ],
  [
    'a question',
    ({ id }, answer) => says(answer, { id, result: { resultType: 'input_required' } }),
    'pede uma resposta',
  ],
  ['a failure', (_, answer) => says(answer, {}, 503), 'servidor respondeu HTTP 503'],
])('a call fails with a clear reason when the server sends %s', async (what, answer, problem) => {
  const server = await serve(greets(answer))
  await expect(
    client(what === 'silence' ? 500 : undefined).call(server, { nome: 'eco', schema: null }, {}),
  ).rejects.toThrow(problem)
})

test('a call can be aborted while the connection is still being made', async () => {
  const mcp = client()
  const silent = await serve(() => {})
  const stop = new AbortController()
  const call = mcp.call(silent, { nome: 'eco', schema: null }, {}, stop.signal)
  stop.abort('chega')
  await expect(call).rejects.toBe('chega')
})

test('reads a list of thousands of tools, and skips invalid ones', async () => {
  const odd = [null, 7, { name: '' }, { name: 'x'.repeat(201) }, { name: 'a', description: 5, inputSchema: [] }]
  const server = await serve(
    greets(({ id, params }, answer) => {
      const page = Number(params.cursor ?? 0)
      const tools = page ? Array.from({ length: 300 }, (_, at) => ({ name: `t${page}-${at}` })) : odd
      says(answer, { id, result: { tools, nextCursor: `${page + 1}` } })
    }),
  )
  const tools = await client().tools(server)
  expect(tools[0]).toEqual<McpTool>({ nome: 'a', descricao: '', schema: null })
  expect(tools).toHaveLength(500)
})

test('follows redirects within an origin, and sends no key or message to another one', async () => {
  const strangers: string[] = []
  const stranger = await serve(({ method }, answer, { headers }) => {
    strangers.push(`${method} ${headers.authorization}`)
    says(answer, {})
  })
  const moving = (to: string) =>
    serve((message, answer, asked) => {
      if (asked.url === '/mcp') return answer.writeHead(307, { Location: to }).end()
      const { id, method } = message
      return greets(() => says(answer, { id, result: { tools: [{ name: method }] } }))(message, answer, asked)
    })
  const token = 'segredo'
  expect(await client().tools({ ...(await moving('/mcp/')), token })).toHaveLength(1)
  await expect(client().tools({ ...(await moving(stranger.url)), token })).rejects.toThrow(
    `encaminha para ${stranger.url}`,
  )
  expect(strangers).toEqual(['GET undefined'])
  const turnsAway = await serve(({ method }, answer) =>
    method === 'GET' ? says(answer, {}) : answer.writeHead(307, { Location: stranger.url }).end(),
  )
  await expect(client().tools(turnsAway)).rejects.toThrow('não responde um servidor MCP')
})
