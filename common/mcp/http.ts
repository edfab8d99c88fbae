import { delay } from '../delay'
import { isSafeAddress, urlOf } from './address'
import { McpFailure } from './failure'
import { messagesIn, type Resume, readJson } from './reading'
import { NEWEST_REVISION, type RpcMessage, type SendOptions, type Transport } from './rpc'

/** Encodes a text for an HTTP header. */
export const headerText = (text: string) =>
  /^[\x21-\x7e]([\x20-\x7e]*[\x21-\x7e])?$/.test(text) && !text.startsWith('=?')
    ? text
    : `=?base64?${btoa(String.fromCharCode(...new TextEncoder().encode(text)))}?=`

const isRedirect = ({ type, status }: Response) => type === 'opaqueredirect' || (status >= 300 && status < 400)

/** Follows a redirect without the key and the message, and returns where it leads. Only the same origin may get those. */
const followRedirect = async (fetch: typeof globalThis.fetch, url: string, signal: AbortSignal) => {
  const answer = await fetch(url, { headers: { Accept: 'text/event-stream' }, signal })
  void answer.body?.cancel().catch(() => {})
  // The server redirects only POST requests, and browsers don't tell where to.
  if (answer.url === url) throw new McpFailure('foreign')
  if (!isSafeAddress(answer.url) || urlOf(answer.url)?.origin !== urlOf(url)?.origin)
    throw new McpFailure('moved', { values: { endereco: answer.url } })
  return answer.url
}

export interface HttpTransport extends Transport {
  /** Listens to messages that the server sends by itself, until the signal. Resolves to false if it doesn't offer that. */
  listen(sending: SendOptions): Promise<boolean>
  /** The bearer token for all following requests. */
  token?: string
}

/** Sends each message to a server as an HTTP request of its own. The response may be a stream. */
export const newHttpTransport = (fetch: typeof globalThis.fetch, address: string): HttpTransport => {
  /** The URL after redirects. */
  let url = address
  let session: string | undefined

  const headersOf = ({ method }: RpcMessage, { revision, headers }: SendOptions) => ({
    Accept: 'application/json, text/event-stream',
    ...(transport.token && { Authorization: `Bearer ${transport.token}` }),
    ...(session && { 'Mcp-Session-Id': session }),
    ...(revision >= '2025-06-18' && { 'MCP-Protocol-Version': revision }),
    ...(revision === NEWEST_REVISION && method && { 'Mcp-Method': method, ...headers }),
  })

  const failureOf = async (answer: Response, hadSession: boolean) => {
    const { status } = answer
    const challenge = answer.headers.get('www-authenticate') ?? ''
    if (status === 401 || (status === 403 && challenge.includes('insufficient_scope')))
      return new McpFailure('login', { status, challenge })
    // The error code in the body tells which revision the server speaks.
    const code = (await readJson(answer).catch(() => undefined))?.error?.code
    return new McpFailure('status', {
      status,
      code,
      values: { status },
      isSessionLost: hadSession && [400, 404].includes(status),
    })
  }

  const transport: HttpTransport = {
    async send(message, options) {
      const { signal, revision } = options
      const { id, method, params = method && {} } = message
      // Servers of the newest revision notice the closed connection instead.
      if (revision === NEWEST_REVISION && method === 'notifications/cancelled') return
      if (method === 'initialize') session = undefined
      const headers = headersOf(message, options)
      const init: RequestInit = {
        method: 'POST',
        headers: { ...headers, 'Content-Type': 'application/json' },
        body: JSON.stringify({ jsonrpc: '2.0', ...message, params }),
        redirect: 'manual',
        signal,
      }
      const hadSession = !!session
      let answer = await fetch(url, init)
      if (isRedirect(answer)) {
        url = await followRedirect(fetch, url, signal)
        answer = await fetch(url, init)
      }
      session = answer.headers.get('mcp-session-id') ?? session
      if (!answer.ok) throw await failureOf(answer, hadSession)
      if (!method || id === undefined) return void answer.body?.cancel().catch(() => {})
      if (!answer.headers.get('content-type')?.includes('text/event-stream')) {
        const received = await readJson(answer)
        if (typeof received !== 'object') throw new McpFailure('foreign')
        return transport.onMessage!({ ...received, id })
      }
      const resume: Resume = async (lastEvent, retry) => {
        await delay(retry, signal)
        return fetch(url, { headers: { ...headers, 'Last-Event-ID': lastEvent }, redirect: 'manual', signal })
      }
      for await (const received of messagesIn(answer, revision === NEWEST_REVISION ? undefined : resume)) {
        transport.onMessage!(received)
        if (received.id === id && !received.method) return
      }
      throw new McpFailure('cut')
    },
    async listen(options) {
      const { signal } = options
      const answer = await fetch(url, { headers: headersOf({}, options), redirect: 'manual', signal })
      // The error of a server that is restarting: the caller may try again later.
      if (answer.status >= 500 || ([400, 404].includes(answer.status) && session)) throw await failureOf(answer, true)
      const isStream = answer.ok && answer.headers.get('content-type')?.includes('text/event-stream')
      if (isStream) for await (const received of messagesIn(answer)) transport.onMessage!(received)
      else void answer.body?.cancel().catch(() => {})
      return !!isStream
    },
  }
  return transport
}
