import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { atTheEnd, newGate } from './basics'

/** A request to the scripted API, with functions to answer it. */
export interface ScriptedRequest {
  path: string
  headers: IncomingHttpHeaders
  body: {
    model?: string
    stream?: boolean
    messages: { role: string; content: string | Record<string, unknown>[] }[]
    [field: string]: unknown
  }
  /** The last message with the role 'user'. */
  question: string
  /** Resolves if the caller closes the connection before the answer is complete. */
  hungUp: Promise<void>
  /** Sends a piece of text; `think` sends a piece of reasoning. Without `stream`, all pieces are sent together at `end`. */
  say(content: string): void
  think(reasoning: string): void
  /** Sends any bytes unchanged, with status 200. */
  raw(bytes: string | Uint8Array): void
  end(reason?: string): void
  refuse(status: number, body: unknown, headers?: Record<string, string>): void
  /** Cuts the connection. */
  breakOff(): void
}

export interface ScriptedApi {
  /** The base URL of `/v1/chat/completions`, `/v1/models` and, as local servers have it, `/api/tags`. */
  url: string
  models: string[]
  /** If set, requests with any other key are refused. */
  key?: string
  /** Whether requests are accepted but never answered. */
  silent?: boolean
  /** Every chat request so far. */
  requests: ScriptedRequest[]
  /** Called for each chat request. Tests replace it; if it does nothing, the request is never answered. */
  answer: (asked: ScriptedRequest) => unknown
  close(): Promise<void>
  /** Listens again at the same address after `close`. */
  open(): Promise<void>
}

/** Answers with a text, in small pieces as models do. */
export const says =
  (text: string, reasoning = '') =>
  (request: ScriptedRequest) => {
    for (const piece of reasoning.match(/.{1,12}/gsu) ?? []) request.think(piece)
    for (const piece of text.match(/.{1,12}/gsu) ?? []) request.say(piece)
    request.end()
  }

/** Delays an answer until the test calls `now`. */
export const later = (answer: (asked: ScriptedRequest) => unknown) => {
  const gate = newGate()
  return Object.assign((asked: ScriptedRequest) => gate.opened.then(() => answer(asked)), { now: gate.open })
}

/** Answers with calls of tools. As with many models, their ids are the same in each answer. */
export const calls =
  (...toolCalls: [name: string, given: object | string][]) =>
  (asked: ScriptedRequest) => {
    const tool_calls = toolCalls.map(([name, args], index) => {
      const json = typeof args === 'string' ? args : JSON.stringify(args)
      return { index, id: `call_${index}`, type: 'function', function: { name, arguments: json } }
    })
    asked.raw(`data: ${JSON.stringify({ choices: [{ index: 0, delta: { tool_calls } }] })}\n\n`)
    asked.end('tool_calls')
  }

const newScriptedRequest = (
  path: string,
  headers: IncomingHttpHeaders,
  body: ScriptedRequest['body'],
  response: ServerResponse,
): ScriptedRequest => {
  const message = { content: '', reasoning_content: '' }
  const raw = (bytes: string | Uint8Array) => {
    if (!response.headersSent) response.writeHead(200, { 'content-type': 'text/event-stream' })
    response.write(bytes)
  }
  const piece = (delta: Partial<typeof message>) => {
    message.content += delta.content ?? ''
    message.reasoning_content += delta.reasoning_content ?? ''
    if (body.stream) raw(`data: ${JSON.stringify({ choices: [{ index: 0, delta, finish_reason: null }] })}\n\n`)
  }
  const last = body.messages?.findLast(message => message.role === 'user')?.content
  return {
    path,
    headers,
    body,
    question: typeof last === 'string' ? last : JSON.stringify(last ?? ''),
    hungUp: new Promise(done => response.once('close', () => response.writableFinished || done())),
    say: content => piece({ content }),
    think: reasoning_content => piece({ reasoning_content }),
    raw,
    end(finish_reason = 'stop') {
      if (body.stream) {
        raw(`data: ${JSON.stringify({ choices: [{ index: 0, delta: {}, finish_reason }] })}\n\n`)
        raw('data: [DONE]\n\n')
        response.end()
      } else {
        response.writeHead(200, { 'content-type': 'application/json' })
        response.end(JSON.stringify({ choices: [{ index: 0, message: { role: 'assistant', ...message } }] }))
      }
    },
    refuse(status, answer, headers) {
      response.writeHead(status, { 'content-type': 'application/json', ...headers })
      response.end(typeof answer === 'string' ? answer : JSON.stringify(answer))
    },
    // Node sends what was written only at the end of this tick.
    breakOff: () => void setImmediate(() => response.destroy()),
  }
}

/** Starts a model API in OpenAI's format, whose answers the test decides. */
export const startScriptedApi = async (models = ['modelo-a', 'modelo-b']): Promise<ScriptedApi> => {
  const server = createServer(async (request, response) => {
    // The page calls local servers directly, from another origin.
    response.setHeader('access-control-allow-origin', '*')
    response.setHeader('access-control-allow-headers', '*')
    if (request.method === 'OPTIONS') return response.writeHead(204).end()
    if (api.silent) return
    if (api.key && request.headers.authorization !== `Bearer ${api.key}`) {
      return response.writeHead(401).end('{"error":{"message":"Incorrect API key"}}')
    }
    const { pathname } = new URL(request.url!, api.url)
    if (pathname === '/api/tags') {
      return response.end(JSON.stringify({ models: api.models.map(name => ({ name, model: name })) }))
    }
    if (pathname === '/v1/models') {
      return response.end(JSON.stringify({ object: 'list', data: api.models.map(id => ({ id, object: 'model' })) }))
    }
    if (pathname !== '/v1/chat/completions') return response.writeHead(404).end('{}')
    const chunks: Buffer[] = []
    for await (const chunk of request) chunks.push(chunk)
    const chatRequest = newScriptedRequest(
      pathname,
      request.headers,
      JSON.parse(Buffer.concat(chunks).toString()),
      response,
    )
    api.requests.push(chatRequest)
    api.answer(chatRequest)
  })
  const listen = (port: number) => new Promise<void>(done => server.listen(port, '127.0.0.1', done))
  await listen(0)
  const { port } = server.address() as AddressInfo
  const api: ScriptedApi = {
    url: `http://127.0.0.1:${port}`,
    models,
    requests: [],
    answer: request => says(`Você disse: ${request.question}`)(request),
    close: () =>
      new Promise(done => {
        server.close(() => done())
        server.closeAllConnections()
      }),
    open: () => listen(port),
  }
  atTheEnd(() => api.close())
  return api
}
