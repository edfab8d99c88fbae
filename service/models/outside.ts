import { type LookupAddress, lookup } from 'node:dns'
import * as http from 'node:http'
import * as https from 'node:https'
import { BlockList, isIP, type LookupFunction } from 'node:net'
import { Readable } from 'node:stream'
import { Refusal } from '../api/refusal'
import { answering } from '../memory'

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
const NOBODY = ranges(
  ...['0.0.0.0/8', '169.254.0.0/16', '192.0.0.0/24', '192.0.2.0/24', '192.88.99.0/24', '198.18.0.0/15'],
  ...['198.51.100.0/24', '203.0.113.0/24', '224.0.0.0/3', '2001::/32', '2001:db8::/32', '2002::/16', '3fff::/20'],
)
const GLOBAL_V6 = ranges('2000::/3')

/** Classifies an address. An IPv4 one in IPv6 notation is never public. */
export const reachOf = (address: string): 'public' | 'private' | 'nobody' => {
  const family = isIP(address) === 6 ? 'ipv6' : 'ipv4'
  if (NOBODY.check(address, family)) return 'nobody'
  if (PRIVATE.check(address, family)) return 'private'
  return family === 'ipv4' || GLOBAL_V6.check(address, family) ? 'public' : 'nobody'
}

/** Whether a key or a conversation for one address may go to another: only on the same host, and never from HTTPS to HTTP. */
export const keepsHost = (from: URL, to: URL) =>
  to.host === from.host && (to.protocol === from.protocol || to.protocol === 'https:')

export interface OutsideRequest {
  method: 'GET' | 'POST'
  /** A long body comes in pieces. */
  body?: string | Buffer[]
  /** Sent as a bearer token, and never to another host. */
  key?: string
  /** Milliseconds without a byte after which the request fails. By default, a model has time to think. */
  silence?: number
  /** Milliseconds after which the request fails even while the response is still coming. */
  within?: number
  signal?: AbortSignal
  /** Added to the default headers, or in the place of those. */
  headers?: Record<string, string>
  /**
   * Follows redirects to other hosts: for public pages only, and never with a key. A function gets each new address first, and
   * rejects if it may not be opened.
   */
  anyHost?: true | ((next: string) => Promise<void>)
}

/** Sends a request to an outside address. Resolves as soon as the headers are there; the caller reads the body. */
export type Outside = (address: string, request: OutsideRequest) => Promise<http.IncomingMessage>

/** Sends the requests to all hosts to one `server`, which finds the host at the beginning of the path: for tests. */
export const toOne =
  (server: string, outside: Outside): Outside =>
  (address, request) => {
    const { host, pathname, search } = new URL(address)
    return outside(`${server}/${host}${pathname}${search}`, request)
  }

const CONNECTING = 15_000
const MOST_NOTICES = 1000

/** For addresses that no setting opens. `MAY_ALLOW` is for those that `MODEL_PRIVATE` opens. */
export const ONLY_PUBLIC = 'Este endereço fica numa rede interna que este serviço não chama.'
const MAY_ALLOW =
  'Este endereço fica numa rede interna, e este serviço só chama endereços públicos. Quem o inicia pode permitir a rede privada com MODEL_PRIVATE=1.'

export const nonsense = () =>
  new Refusal(424, 'A API respondeu algo que não é uma conversa. Confira o endereço dela em Configurações → IA.')

const late = () => new Refusal(424, 'A API demorou demais para responder. Se continuar assim, escolha outro modelo.')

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
  const share = answering.getStore()
  try {
    for await (const piece of answer) {
      share?.hold(piece.length)
      yield piece
    }
  } catch (error) {
    throw error instanceof Refusal ? error : brokenOff()
  }
}

const tooMuch = () => new Refusal(424, 'A API respondeu com dados demais. Confira o endereço dela.')

export const readPieces = async (answer: http.IncomingMessage, limit: number, refusal = tooMuch) => {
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
 * Returns an `Outside` that connects to public addresses only, or also to private ones. It checks the address that a name
 * resolves to, and connects to that very address. Each `Outside` keeps its own connections: a stricter one must not reuse
 * any that it would refuse.
 */
export const openOutside = (
  allowPrivate: boolean,
  patience = 180_000,
  says = allowPrivate ? ONLY_PUBLIC : MAY_ALLOW,
): Outside & { close(): void } => {
  const forbidden = () => new Refusal(400, says)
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

  const send = (url: URL, request: OutsideRequest) =>
    new Promise<http.IncomingMessage>((done, fail) => {
      const { method, body, key, silence = patience, within, signal, headers } = request
      const length =
        typeof body === 'string' ? Buffer.byteLength(body) : body?.reduce((sum, { length }) => sum + length, 0)
      const literal = url.hostname.replace(/^\[|\]$/g, '')
      if (isIP(literal) && !allows(literal)) throw forbidden()
      const sent = (url.protocol === 'https:' ? https : http).request(url, {
        method,
        agent: agents[url.protocol as 'http:' | 'https:'],
        lookup: resolve,
        signal,
        headers: {
          Accept: 'application/json, text/event-stream',
          ...(body !== undefined && { 'Content-Type': 'application/json', 'Content-Length': length }),
          ...(key && { Authorization: `Bearer ${key}` }),
          ...headers,
        },
      })
      const waiting = setTimeout(() => sent.destroy(late()), CONNECTING)
      sent.once('socket', socket => {
        if (socket.connecting) socket.once('connect', () => clearTimeout(waiting))
        else clearTimeout(waiting)
      })
      let answer: http.IncomingMessage | undefined
      const giveUp = () => (answer ?? sent).destroy(late())
      sent.setTimeout(silence, giveUp)
      const whole = within === undefined ? undefined : setTimeout(giveUp, within)
      sent.once('close', () => {
        clearTimeout(waiting)
        clearTimeout(whole)
      })
      // The server switches to another protocol. Without a listener, Node emits neither a response nor an error.
      sent.once('upgrade', (_, socket) => {
        socket.destroy()
        fail(nonsense())
      })
      // Some servers send 1xx notices while they work. One that sends nothing else would never time out.
      let notices = 0
      sent.on('information', () => {
        if (++notices > MOST_NOTICES) sent.destroy(nonsense())
      })
      sent.once('response', response => done((answer = response)))
      sent.on('error', (error: NodeJS.ErrnoException) => {
        // After the headers, reading the body throws the error.
        if (answer) return
        // The server closed a kept connection just as it was reused. It has read nothing, so the request is sent again.
        if (sent.reusedSocket && error.code === 'ECONNRESET' && !signal?.aborted) {
          send(url, request).then(done, fail)
        } else fail(error instanceof Refusal || signal?.aborted ? error : unreachable(error))
      })
      if (typeof body === 'object') Readable.from(body).pipe(sent)
      else sent.end(body)
    })

  const reach: Outside = async (address, request) => {
    let url = new URL(address)
    for (let hops = 0; hops < 4; hops++) {
      const answer = await send(url, request)
      const { location } = answer.headers
      if (![301, 302, 307, 308, request.anyHost && 303].includes(answer.statusCode!) || !location) return answer
      answer.destroy()
      const next = URL.canParse(location, url.href) ? new URL(location, url) : null
      if (!next || !/^https?:$/.test(next.protocol)) throw nonsense()
      // The key and the conversation are meant for the first host only.
      if (!request.anyHost && !keepsHost(url, next)) {
        throw new Refusal(424, 'A API mudou para {endereco}. Confira se é dela e cadastre o endereço novo.', {
          endereco: next.origin,
        })
      }
      if (typeof request.anyHost === 'function' && !keepsHost(url, next)) await request.anyHost(next.href)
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
