import { type LookupAddress, lookup } from 'node:dns'
import * as http from 'node:http'
import * as https from 'node:https'
import { BlockList, isIP, type LookupFunction } from 'node:net'
import { Readable } from 'node:stream'
import { Refusal } from '../api/refusal'
import { memoryShare } from '../memory'

const ranges = (...subnets: string[]) => {
  const list = new BlockList()
  for (const subnet of subnets) {
    const [net, prefix] = subnet.split('/')
    list.addSubnet(net, Number(prefix), net.includes(':') ? 'ipv6' : 'ipv4')
  }
  return list
}

/** This machine and the networks that people have at home and at work. */
const PRIVATE = ranges(
  '127.0.0.0/8',
  '10.0.0.0/8',
  '172.16.0.0/12',
  '192.168.0.0/16',
  '100.64.0.0/10',
  '::1/128',
  'fc00::/7',
)

/** Addresses that no model server has: link-local ones with the metadata of clouds, documentation, multicast, tunnels. */
const RESERVED_NETWORKS = ranges(
  ...['0.0.0.0/8', '169.254.0.0/16', '192.0.0.0/24', '192.0.2.0/24', '192.88.99.0/24', '198.18.0.0/15'],
  ...['198.51.100.0/24', '203.0.113.0/24', '224.0.0.0/3', '2001::/32', '2001:db8::/32', '2002::/16', '3fff::/20'],
)
const GLOBAL_V6 = ranges('2000::/3')

/** Whether an address is public, private or, if it is reserved, nobody's. An IPv4 one in IPv6 notation is never public. */
export const reachOf = (address: string): 'public' | 'private' | 'nobody' => {
  const family = isIP(address) === 6 ? 'ipv6' : 'ipv4'
  if (RESERVED_NETWORKS.check(address, family)) return 'nobody'
  if (PRIVATE.check(address, family)) return 'private'
  return family === 'ipv4' || GLOBAL_V6.check(address, family) ? 'public' : 'nobody'
}

/** Whether a key or a conversation for one address may go to another: only on the same host, and never from HTTPS to HTTP. */
export const isSameHost = (from: URL, to: URL) =>
  to.host === from.host && (to.protocol === from.protocol || to.protocol === 'https:')

export interface OutsideRequest {
  method: 'GET' | 'POST'
  /** A long body comes in pieces. */
  body?: string | Buffer[]
  /** Sent as a bearer token, and never to another host. */
  key?: string
  /** Milliseconds without a byte after which the request fails. By default, a model has time to think. */
  silenceTimeoutMs?: number
  /** Milliseconds after which the request fails even while the response is still coming. */
  timeoutMs?: number
  /**
   * Whether a POST may arrive twice. It can then use a kept connection, which is faster, and is sent again if that breaks. Any
   * other POST may order or change something: it opens a new connection, and is sent only once.
   */
  mayRepeat?: boolean
  signal?: AbortSignal
  /** Added to the default headers, or in the place of those. */
  headers?: Record<string, string>
  /**
   * Follows redirects to other hosts: for public pages only, and never with a key. A function gets each address on another
   * host first, and rejects if it may not be opened.
   */
  anyHost?: true | ((next: string) => Promise<void>)
}

/** Sends a request to an outside address. Resolves as soon as the headers are there; the caller reads the body. */
export type OutsideFetch = (address: string, request: OutsideRequest) => Promise<http.IncomingMessage>

/** Sends the requests to all hosts to one `server`, which finds the host at the beginning of the path: for tests. */
export const sendAllTo =
  (server: string, outside: OutsideFetch): OutsideFetch =>
  (address, request) => {
    const { host, pathname, search } = new URL(address)
    return outside(`${server}/${host}${pathname}${search}`, request)
  }

const CONNECT_TIMEOUT_MS = 15_000
const MAX_INTERIM_RESPONSES = 1000

/** For addresses that no setting opens. `ALLOW_PRIVATE_TEXT` is for those that `MODEL_PRIVATE` opens. */
export const INTERNAL_ADDRESS_TEXT = 'Este endereço fica numa rede interna que este serviço não chama.'
const ALLOW_PRIVATE_TEXT =
  'Este endereço fica numa rede interna, e este serviço só chama endereços públicos. Quem o inicia pode permitir a rede privada com MODEL_PRIVATE=1.'

export const notAConversation = () =>
  new Refusal(424, 'A API respondeu algo que não é uma conversa. Confira o endereço dela em Configurações → IA.')

const timedOut = () =>
  new Refusal(424, 'A API demorou demais para responder. Se continuar assim, escolha outro modelo.')

const unreachable = (error: NodeJS.ErrnoException) =>
  new Refusal(
    424,
    'Não foi possível conectar à API ({erro}). Confira o endereço dela.',
    { erro: error.code ?? error.message },
    0,
  )

export const brokenOff = () => new Refusal(424, 'A resposta da API parou no meio.', undefined, 0)

/** Reads a body that the caller keeps, and counts its memory for the current request. Throws a `Refusal` if it breaks off. */
async function* bodyOf(answer: http.IncomingMessage): AsyncGenerator<Buffer> {
  const share = memoryShare.getStore()
  try {
    for await (const piece of answer) {
      share?.hold(piece.length)
      yield piece
    }
  } catch (error) {
    throw error instanceof Refusal ? error : brokenOff()
  }
}

const tooMuchData = () => new Refusal(424, 'A API respondeu com dados demais. Confira o endereço dela.')

export const readPieces = async (answer: http.IncomingMessage, limit: number, refusal = tooMuchData) => {
  const pieces: Buffer[] = []
  let size = 0
  for await (const piece of bodyOf(answer)) {
    size += piece.length
    if (size > limit) throw refusal()
    pieces.push(piece)
  }
  return pieces
}

export const readBytes = async (...answer: Parameters<typeof readPieces>): Promise<Buffer> =>
  Buffer.concat(await readPieces(...answer))

export const readText = async (answer: http.IncomingMessage, limit = 4 * 1024 * 1024): Promise<string> =>
  new TextDecoder().decode(await readBytes(answer, limit))

/**
 * Returns an `OutsideFetch` that connects to public addresses only, or also to private ones. It checks the address that a name
 * resolves to, and connects to that very address. Each `OutsideFetch` keeps its own connections: a stricter one must not reuse
 * any that it would refuse.
 */
export const openOutsideFetch = (
  allowPrivate: boolean,
  defaultSilence = 180_000,
  refusalText = allowPrivate ? INTERNAL_ADDRESS_TEXT : ALLOW_PRIVATE_TEXT,
): OutsideFetch & { close(): void } => {
  const forbidden = () => new Refusal(400, refusalText)
  const allows = (address: string) => reachOf(address) === 'public' || (allowPrivate && reachOf(address) === 'private')
  const agents = { 'http:': new http.Agent({ keepAlive: true }), 'https:': new https.Agent({ keepAlive: true }) }

  const resolve: LookupFunction = (name, options, done) =>
    lookup(name, { ...options, all: true }, (error, found: LookupAddress[]) => {
      if (error) return done(error, '')
      const allowed = found.filter(({ address }) => allows(address))
      if (!allowed.length) return done(forbidden(), '')
      if (options.all) done(null, allowed)
      else done(null, allowed[0].address, allowed[0].family)
    })

  const send = (url: URL, request: OutsideRequest, mayRepeat = request.method === 'GET' || request.mayRepeat) =>
    new Promise<http.IncomingMessage>((done, fail) => {
      const { method, body, key, silenceTimeoutMs = defaultSilence, timeoutMs, signal, headers } = request
      const length =
        typeof body === 'string' ? Buffer.byteLength(body) : body?.reduce((sum, { length }) => sum + length, 0)
      const literal = url.hostname.replace(/^\[|\]$/g, '')
      if (isIP(literal) && !allows(literal)) throw forbidden()
      const req = (url.protocol === 'https:' ? https : http).request(url, {
        method,
        agent: !!mayRepeat && agents[url.protocol as 'http:' | 'https:'],
        lookup: resolve,
        signal,
        headers: {
          Accept: 'application/json, text/event-stream',
          ...(body !== undefined && { 'Content-Type': 'application/json', 'Content-Length': length }),
          ...(key && { Authorization: `Bearer ${key}` }),
          ...headers,
        },
      })
      const connectTimer = setTimeout(() => req.destroy(timedOut()), CONNECT_TIMEOUT_MS)
      req.once('socket', socket => {
        if (socket.connecting) socket.once('connect', () => clearTimeout(connectTimer))
        else clearTimeout(connectTimer)
      })
      let answer: http.IncomingMessage | undefined
      const giveUp = () => (answer ?? req).destroy(timedOut())
      req.setTimeout(silenceTimeoutMs, giveUp)
      const totalTimer = timeoutMs === undefined ? undefined : setTimeout(giveUp, timeoutMs)
      req.once('close', () => {
        clearTimeout(connectTimer)
        clearTimeout(totalTimer)
      })
      // The server switches to another protocol. Without a listener, Node emits neither a response nor an error.
      req.once('upgrade', (_, socket) => {
        socket.destroy()
        fail(notAConversation())
      })
      // Some servers send 1xx responses while they work. One that sends nothing else would never time out.
      let extraResponses = 0
      req.on('information', () => {
        if (++extraResponses > MAX_INTERIM_RESPONSES) req.destroy(notAConversation())
      })
      req.once('response', response => done((answer = response)))
      req.on('error', (error: NodeJS.ErrnoException) => {
        // After the headers, reading the body throws the error.
        if (answer) return
        // The server has probably closed a kept connection just as it was reused, and read nothing. A new one is tried.
        if (req.reusedSocket && error.code === 'ECONNRESET' && !signal?.aborted) {
          send(url, request, false).then(done, fail)
        } else fail(error instanceof Refusal || signal?.aborted ? error : unreachable(error))
      })
      if (typeof body === 'object') Readable.from(body).pipe(req)
      else req.end(body)
    })

  const reach: OutsideFetch = async (address, request) => {
    let url = new URL(address)
    for (let hops = 0; hops < 4; hops++) {
      const answer = await send(url, request)
      const { location } = answer.headers
      if (![301, 302, 307, 308, request.anyHost && 303].includes(answer.statusCode!) || !location) return answer
      answer.destroy()
      const next = URL.canParse(location, url.href) ? new URL(location, url) : null
      if (!next || !/^https?:$/.test(next.protocol)) throw notAConversation()
      // The key and the conversation are meant for the first host only.
      if (!request.anyHost && !isSameHost(url, next)) {
        throw new Refusal(424, 'A API mudou para {endereco}. Confira se é dela e cadastre o endereço novo.', {
          endereco: next.origin,
        })
      }
      if (typeof request.anyHost === 'function' && !isSameHost(url, next)) await request.anyHost(next.href)
      url = next
    }
    throw new Refusal(424, 'A API redireciona sem parar. Confira o endereço dela.')
  }
  return Object.assign(reach, {
    close() {
      for (const agent of Object.values(agents)) agent.destroy()
    },
  })
}
