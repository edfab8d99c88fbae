import { isSafeAddress, urlOf } from './address'
import { McpFailure } from './failure'
import { type Resume, readJson, readStream, type Sent } from './reading'

/** The revision without a greeting and without sessions. */
export const NEWEST = '2026-07-28'
/** What servers are greeted with; they may answer with a later one. */
const GREETED = '2024-11-05'

/** How the program presents itself to servers, and how it reaches them. */
export interface Caller {
  fetch: typeof fetch
  name: string
  version: string
}

/** What talking to a server has taught about it. */
export interface Talk {
  /** Where it answers, which may be elsewhere on its origin than people say. */
  url: string
  /** The revision of the protocol that it speaks. */
  revision: string
  session?: string
}

export interface Asked {
  method: string
  params?: Record<string, unknown>
  token?: string
  /** Headers that repeat some of the parameters, for servers that want them. */
  headers?: Record<string, string>
  /** Milliseconds for the whole answer, streamed ones included. */
  patience: number
  signal?: AbortSignal
}

/** A text as a header can carry it. */
export const headerText = (text: string) =>
  /^[\x21-\x7e]([\x20-\x7e]*[\x21-\x7e])?$/.test(text) && !text.startsWith('=?')
    ? text
    : `=?base64?${btoa(String.fromCharCode(...new TextEncoder().encode(text)))}?=`

const headersOf = ({ revision, session }: Talk, { method, token, headers }: Asked) => ({
  'Content-Type': 'application/json',
  Accept: 'application/json, text/event-stream',
  ...(token && { Authorization: `Bearer ${token}` }),
  ...(session && { 'Mcp-Session-Id': session }),
  ...(revision >= '2025-06-18' && { 'MCP-Protocol-Version': revision }),
  ...(revision === NEWEST && { 'Mcp-Method': method, ...headers }),
})

const paramsOf = ({ name, version }: Caller, { revision }: Talk, { params = {} }: Asked) => {
  if (revision !== NEWEST) return params
  const about = 'io.modelcontextprotocol/'
  const meta = {
    [`${about}protocolVersion`]: revision,
    [`${about}clientInfo`]: { name, version },
    [`${about}clientCapabilities`]: {},
  }
  return { ...params, _meta: meta }
}

const isRedirect = ({ type, status }: Response) => type === 'opaqueredirect' || (status >= 300 && status < 400)

/** Where a redirect leads is asked without a key and without the message: only the same origin may have those. */
const follow = async (fetch: Caller['fetch'], url: string, signal: AbortSignal) => {
  const answer = await fetch(url, { headers: { Accept: 'text/event-stream' }, signal })
  void answer.body?.cancel().catch(() => {})
  // Only messages are turned away, and nobody says where to.
  if (answer.url === url) throw new McpFailure('foreign')
  if (!isSafeAddress(answer.url) || urlOf(answer.url)?.origin !== urlOf(url)?.origin)
    throw new McpFailure('moved', { values: { endereco: answer.url } })
  return answer.url
}

const refused = async (answer: Response) => {
  const { status } = answer
  const challenge = answer.headers.get('www-authenticate') ?? ''
  if (status === 401 || (status === 403 && challenge.includes('insufficient_scope')))
    return new McpFailure('login', { status, challenge })
  // What stands in the body tells servers of different revisions apart.
  const code = (await readJson(answer).catch(() => undefined))?.error?.code
  return new McpFailure('status', { status, code, values: { status } })
}

const pause = (time: number, signal: AbortSignal) =>
  new Promise<void>((done, fail) => {
    setTimeout(done, time)
    signal.addEventListener('abort', () => fail(signal.reason), { once: true })
  })

let lastId = 0

const exchange = async (caller: Caller, talk: Talk, asked: Asked, signal: AbortSignal): Promise<Sent> => {
  const { fetch } = caller
  const isNote = asked.method.startsWith('notifications/')
  const id = ++lastId
  const message = {
    jsonrpc: '2.0',
    ...(!isNote && { id }),
    method: asked.method,
    params: paramsOf(caller, talk, asked),
  }
  const init: RequestInit = {
    method: 'POST',
    headers: headersOf(talk, asked),
    body: JSON.stringify(message),
    redirect: 'manual',
    signal,
  }
  let answer = await fetch(talk.url, init)
  if (isRedirect(answer)) {
    talk.url = await follow(fetch, talk.url, signal)
    answer = await fetch(talk.url, init)
  }
  talk.session = answer.headers.get('mcp-session-id') ?? talk.session
  if (!answer.ok) throw await refused(answer)
  if (isNote) return void answer.body?.cancel().catch(() => {})
  const resume: Resume = async (lastEvent, retry) => {
    await pause(retry, signal)
    const { 'Content-Type': _, ...headers } = headersOf(talk, asked)
    return fetch(talk.url, { headers: { ...headers, 'Last-Event-ID': lastEvent }, redirect: 'manual', signal })
  }
  const isStream = answer.headers.get('content-type')?.includes('text/event-stream')
  const said = await (isStream
    ? readStream(answer, id, talk.revision === NEWEST ? undefined : resume)
    : readJson(answer))
  if (said?.error) throw new McpFailure('server', { said: said.error.message, code: said.error.code })
  if (typeof said !== 'object') throw new McpFailure('foreign')
  return said?.result ?? null
}

/** One message to a server and its answer. Fails with the signal's own reason when that ended it. */
export const ask = async (caller: Caller, talk: Talk, asked: Asked): Promise<Sent> => {
  const late = AbortSignal.timeout(asked.patience)
  try {
    return await exchange(caller, talk, asked, asked.signal ? AbortSignal.any([asked.signal, late]) : late)
  } catch (error) {
    asked.signal?.throwIfAborted()
    if (error instanceof McpFailure) throw error
    throw new McpFailure(late.aborted ? 'late' : 'unreachable')
  }
}

/** These come from servers of the newest revision alone: a header that differs, a missing capability. */
const NEWEST_CODES = [-32020, -32021]

/** Finds out how a server talks: the newest revision is tried first, and who doesn't know it is greeted. */
export const meet = async (caller: Caller, url: string, about: Pick<Asked, 'token' | 'patience'>): Promise<Talk> => {
  const newest: Talk = { url, revision: NEWEST }
  try {
    await ask(caller, newest, { ...about, method: 'server/discover' })
    return newest
  } catch (error) {
    const { reason, details } = error as McpFailure
    if (NEWEST_CODES.includes(details.code as number) || (details.status === 404 && details.code === -32601))
      return newest
    if (['login', 'late', 'moved'].includes(reason)) throw error
  }
  const talk: Talk = { url: newest.url, revision: GREETED }
  const clientInfo = { name: caller.name, version: caller.version }
  const params = { protocolVersion: GREETED, capabilities: {}, clientInfo }
  const greeting = await ask(caller, talk, { ...about, method: 'initialize', params })
  if (typeof greeting?.protocolVersion === 'string') talk.revision = greeting.protocolVersion
  await ask(caller, talk, { ...about, method: 'notifications/initialized' })
  return talk
}
