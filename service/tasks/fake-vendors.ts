import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll } from 'vitest'
import { openOutsideFetch, sendAllTo } from '../models/outside-fetch'
import { newAskTool } from './ask-tool'
import type { Credentials, Tool } from './tool'

/** A request that a tool got. */
export interface ReceivedRequest {
  method: string
  query: Record<string, string>
  headers: Record<string, string | string[] | undefined>
  // biome-ignore lint/suspicious/noExplicitAny: tests say what they expect of it
  body: any
}

interface StatusResponse {
  status: number
  headers?: Record<string, string>
  body: unknown
}

/**
 * The responses of the tools, by host and path, as in `api.x.com/tasks`, or only for one method, as in `POST api.x.com/tasks`. A
 * function gets the request.
 */
export type ScriptedResponses = Record<string, unknown>

export const responseWith = (status: number, body: unknown, headers = {}): StatusResponse => ({ status, headers, body })

/** Starts a server that stands in for all vendors, and gives the responses of `script`. */
export const startFakeVendors = async (script: ScriptedResponses = {}) => {
  const requests: (ReceivedRequest & { path: string })[] = []
  const server = createServer(async (request, response) => {
    const chunks: Buffer[] = []
    for await (const chunk of request) chunks.push(chunk)
    const text = Buffer.concat(chunks).toString()
    const { pathname, searchParams } = new URL(request.url!, 'http://x')
    const path = pathname.slice(1)
    const isForm = /form/.test(request.headers['content-type'] ?? '')
    const body = isForm ? Object.fromEntries(new URLSearchParams(text)) : text && JSON.parse(text)
    const received = {
      method: request.method!,
      headers: request.headers,
      query: Object.fromEntries(searchParams),
      body,
    }
    requests.push({ ...received, path })
    const scripted =
      vendors.script[`${request.method} ${path}`] ?? vendors.script[path] ?? responseWith(404, 'Not found')
    const answer = typeof scripted === 'function' ? scripted(received) : scripted
    if (answer === 'hangs up') return request.socket.destroy()
    const { status, headers, body: content } = answer.status && 'body' in answer ? answer : responseWith(200, answer)
    response.writeHead(status, headers)
    response.end(typeof content === 'string' ? content : JSON.stringify(content))
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  const outside = openOutsideFetch(true)
  afterAll(() => {
    outside.close()
    server.close()
    server.closeAllConnections()
  })
  const vendors = {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    script,
    requests,
    last: (path: string) => requests.findLast(one => one.path === path)!,
    ask: (tool: Tool, credentials: Credentials) => newAskTool(sendAllTo(vendors.url, outside), tool, credentials),
  }
  return vendors
}
