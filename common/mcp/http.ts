import { pause } from '../pause'
import { isSafeAddress, urlOf } from './address'
import { McpFailure } from './failure'
import { messagesIn, type Resume, readJson } from './reading'
import { type Message, NEWEST, type Sending, type Transport } from './talk'

/** Encodes a text for an HTTP header. */
export const headerText = (text: string) =>
  /^[\x21-\x7e]([\x20-\x7e]*[\x21-\x7e])?$/.test(text) && !text.startsWith('=?')
    ? text
    : `=?base64?${btoa(String.fromCharCode(...new TextEncoder().encode(text)))}?=`

const isRedirect = ({ type, status }: Response) => type === 'opaqueredirect' || (status >= 300 && status < 400)

/** Follows a redirect without the key and the message, and returns where it leads. Only the same origin may get those. */
const follow = async (fetch: typeof globalThis.fetch, url: string, signal: AbortSignal) => {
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
  listen(sending: Sending): Promise<boolean>
  /** The bearer token for all following requests. */
  token?: string
}

/** Sends each message to a server as an HTTP request of its own. The response may be a stream. */
export const newHttpTransport = (fetch: typeof globalThis.fetch, address: string): HttpTransport => {
  /** The URL after redirects. */
  let url = address
  let session: string | undefined

  const headersOf = ({ method }: Message, { revision, headers }: Sending) => ({
    Accept: 'application/json, text/event-stream',
    ...(transport.token && { Authorization: `Bearer ${transport.token}` }),
    ...(session && { 'Mcp-Session-Id': session }),
    ...(revision >= '2025-06-18' && { 'MCP-Protocol-Version': revision }),
    ...(revision === NEWEST && method && { 'Mcp-Method': method, ...headers }),
  })

  const refused = async (answer: Response, knewUs: boolean) => {
    const { status } = answer
    const challenge = answer.headers.get('www-authenticate') ?? ''
    if (status === 401 || (status === 403 && challenge.includes('insufficient_scope')))
      return new McpFailure('login', { status, challenge })
    // The error code in the body tells which revision the server speaks.
    const code = (await readJson(answer).catch(() => undefined))?.error?.code
    return new McpFailure('status', { status, code, values: { status }, forgot: knewUs && [400, 404].includes(status) })
  }

  const transport: HttpTransport = {
    async send(message, sending) {
      const { signal, revision } = sending
      const { id, method, params = method && {} } = message
      // Servers of the newest revision notice the closed connection instead.
      if (revision === NEWEST && method === 'notifications/cancelled') return
      if (method === 'initialize') session = undefined
      const headers = headersOf(message, sending)
      const init: RequestInit = {
        method: 'POST',
        headers: { ...headers, 'Content-Type': 'application/json' },
        body: JSON.stringify({ jsonrpc: '2.0', ...message, params }),
        redirect: 'manual',
        signal,
      }
      const knewUs = !!session
      let answer = await fetch(url, init)
      if (isRedirect(answer)) {
        url = await follow(fetch, url, signal)
        answer = await fetch(url, init)
      }
      session = answer.headers.get('mcp-session-id') ?? session
      if (!answer.ok) throw await refused(answer, knewUs)
      if (!method || id === undefined) return void answer.body?.cancel().catch(() => {})
      if (!answer.headers.get('content-type')?.includes('text/event-stream')) {
        const said = await readJson(answer)
        if (typeof said !== 'object') throw new McpFailure('foreign')
        return transport.hear!({ ...said, id })
      }
      const resume: Resume = async (lastEvent, retry) => {
        await pause(retry, signal)
        return fetch(url, { headers: { ...headers, 'Last-Event-ID': lastEvent }, redirect: 'manual', signal })
      }
      for await (const said of messagesIn(answer, revision === NEWEST ? undefined : resume)) {
        transport.hear!(said)
        if (said.id === id && !said.method) return
      }
      throw new McpFailure('cut')
    },
    async listen(sending) {
      const { signal } = sending
      const answer = await fetch(url, { headers: headersOf({}, sending), redirect: 'manual', signal })
      // The error of a server that is restarting: the caller may try again later.
      if (answer.status >= 500 || ([400, 404].includes(answer.status) && session)) throw await refused(answer, true)
      const isStream = answer.ok && answer.headers.get('content-type')?.includes('text/event-stream')
      if (isStream) for await (const said of messagesIn(answer)) transport.hear!(said)
      else void answer.body?.cancel().catch(() => {})
      return !!isStream
    },
  }
  return transport
}
