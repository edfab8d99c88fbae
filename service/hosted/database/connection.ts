import { randomUUID } from 'node:crypto'
import type { Duplex } from 'node:stream'
import type { WebSocket } from 'ws'
import { inLine } from '../../breath'
import { report } from '../../log'
import type { Memory } from '../../memory'
import type { Auth } from './expression'
import type { Farewells } from './farewells'
import { hashOf } from './hash'
import { around, type keepListeners, type Listener, news } from './listeners'
import { contentOf, parseQuery, select, sizeOf, type Window, windowOn } from './query'
import type { Found, Stored } from './records'
import { partsOf, type Requests } from './requests'
import { type LongMessage, talkOver } from './socket'
import { asDatabaseRefusal, newLane, type Turns } from './turns'
import { DatabaseRefusal, isTooMuch, MOST_AT_ONCE, parsePath, tooMuchAtOnce } from './value'

/** What both WebSocket connections and REST requests work with. */
export interface Parts {
  records: Stored
  turns: Turns
  listeners: ReturnType<typeof keepListeners>
  requests: Requests
  farewells: Farewells
  memory: Memory
  verify(token: string): Promise<Auth>
  now(): number
}

/** Size up to which the first answer to a listener is read at once, so that it shows the data of a single moment. */
const LONG = 2 * 1024 * 1024
/** Most listeners of one account, on all its devices. A window of the page has some ten, and in a room ten more. */
const MOST_LISTENERS = 1000
/** Milliseconds between two checks whether a client's token is still valid. */
const LOOK_AGAIN = 60_000

type Body = Record<string, unknown>

/**
 * One client's connection. Its handshake is sent once `welcome` resolves. `end` closes the connection, and resolves when the
 * client's farewells, its `onDisconnect` writes, are carried out.
 */
export const connect = (
  socket: WebSocket,
  { host, address, wire }: { host: string; address: string; wire: Duplex },
  welcome: Promise<void>,
  parts: Parts,
) => {
  const { records, turns, listeners, requests, farewells, memory, verify, now } = parts
  const session = randomUUID()
  const share = memory.open(address, () => socket.terminate())
  const lane = newLane(share)
  const mine = new Map<string, Listener>()
  let auth: Auth = null
  /** The token that `auth` was read from. */
  let token = ''
  let expiry: NodeJS.Timeout | undefined

  const forget = (id: string) => {
    const listener = mine.get(id)
    if (!listener) return
    listeners.remove(listener)
    mine.delete(id)
    listener.know([])
    share.hold(-listener.size)
  }

  const idOf = ({ p, t }: Body) => `${t ?? ''}:${parsePath(p).join('/')}`

  const checkListeners = async () => {
    for (const listener of mine.values()) await listener.askAgain()
  }

  /** Signs the client out when its token expires, or soon after a new password or the account's deletion has revoked it. */
  const watchToken = () => {
    clearTimeout(expiry)
    // The account's invitation may have been accepted since the last check.
    share.belongTo(requests.isLetIn(auth) ? auth!.uid : null)
    const watched = auth
    const end = Number(watched?.token.exp) * 1000
    if (!end) return
    expiry = setTimeout(
      async () => {
        // If the check fails, the token counts as valid until the next one.
        const holds = now() < end && (await verify(token).catch(() => true))
        if (ending || auth !== watched) return
        if (holds) return watchToken()
        void turns.read(lane, async () => {
          if (auth !== watched) return
          auth = null
          watchToken()
          send('{"t":"d","d":{"a":"ac","b":{"s":"expired_token","d":"The token has expired"}}}')
          await checkListeners()
        })
      },
      Math.min(Math.max(end - now(), 0), LOOK_AGAIN),
    )
    expiry.unref()
  }

  const signIn = async ({ cred }: Body) => {
    const verified = await readAfter(
      turns.hold(lane, async () => {
        const found = await verify(String(cred))
        if (found) {
          auth = found
          token = String(cred)
        }
        return found
      }),
    )
    if (!verified) throw new DatabaseRefusal('invalid_token', 'The token is not valid or has expired')
    watchToken()
    await turns.read(lane, checkListeners)
    return JSON.stringify({ auth: verified.token })
  }

  const listen = async (body: Body) => {
    if (body.t !== undefined && typeof body.t !== 'number')
      throw new DatabaseRefusal('invalid', 'A tag must be a number')
    const account = auth?.uid ?? share.whose().name
    if (listeners.countOf(account) >= MOST_LISTENERS)
      throw new DatabaseRefusal('too_big', `An account can listen to ${MOST_LISTENERS} paths`)
    const path = parsePath(body.p)
    const id = idOf(body)
    const query = body.t === undefined ? undefined : parseQuery(body.q ?? {})
    const revoked = JSON.stringify({ t: 'd', d: { a: 'c', b: { p: path.join('/'), q: query && [body.q] } } })
    const listener: Listener = {
      path,
      query,
      tag: body.t,
      window: [],
      account,
      lane,
      know(window) {
        share.hold(sizeOf(window) - sizeOf(listener.window))
        listener.window = window
      },
      // The client's query is kept twice: parsed, and in `revoked`.
      size: 1000 + 2 * revoked.length,
      send,
      allowedBy: await requests.allowRead(auth, path, records),
      async askAgain() {
        if (mine.get(id) !== listener || (await requests.allowRead(auth, path, records).catch(() => null))) return
        forget(id)
        send(revoked)
      },
      fail(error) {
        report('Live database', error)
        socket.terminate()
      },
    }
    let window: Window = []
    if (query) {
      await listeners.settle(listener)
      const children = await select(records, path, query)
      window = windowOn(children)
      const content = contentOf(children)
      if ((await hashOf(content)) !== body.h) send(news('d', path, content, body.t))
    } else {
      const found = await records.find(path)
      // A long list is read while it is being sent. Changes made meanwhile follow it, and so the client ends up right.
      if (found.hash !== body.h) send(wrapped(around('d', path), found.size > LONG ? found : await readNow(found)))
    }
    forget(id)
    if (ending) return '{}'
    mine.set(id, listener)
    share.hold(listener.size)
    listener.know(window)
    listeners.add(listener)
    return '{}'
  }

  const get = async ({ p, q }: Body) => {
    const path = parsePath(p)
    await requests.allowRead(auth, path, records)
    const isQuery = Object.keys(q ?? {}).some(key => key !== 'i')
    if (isQuery) return JSON.stringify(contentOf(await select(records, path, parseQuery(q))))
    return readNow(await records.find(path))
  }

  const change = async (wanted: Parameters<Requests['change']>[1], expected?: unknown) => {
    await turns.write(lane, (draft, before) => requests.change(auth, wanted, expected)(draft, before))
    return '""'
  }

  const actions: Record<string, (body: Body) => Promise<string | Buffer[]>> = {
    auth: signIn,
    gauth: signIn,
    unauth: () =>
      turns.read(lane, async () => {
        auth = null
        watchToken()
        await checkListeners()
        return '{}'
      }),
    q: body => turns.read(lane, () => listen(body)),
    n: body =>
      turns.read(lane, async () => {
        forget(idOf(body))
        return '{}'
      }),
    g: body => turns.read(lane, () => get(body)),
    p: async ({ p, d, h }) => change([[parsePath(p), d]], h),
    m: async ({ p, d, h }) => change(partsOf(parsePath(p), d), h),
    o: async ({ p, d }) => farewells.add(lane, session, () => auth, [[parsePath(p), d]]),
    om: async ({ p, d }) => farewells.add(lane, session, () => auth, partsOf(parsePath(p), d)),
    oc: async ({ p }) => farewells.cancel(lane, session, parsePath(p)),
    // Statistics of the client library, and app attestation, which only hosted projects use.
    s: async () => '{}',
    appcheck: async () => '{}',
    unappeck: async () => '{}',
  }

  const answer = (request: number, status: string, data: string | Buffer[]) => {
    const start = `{"t":"d","d":{"r":${request},"b":{"s":${JSON.stringify(status)},"d":`
    send(typeof data === 'string' ? `${start}${data}}}}` : wrapped([start, '}}}'], data))
  }

  const refuse = (request: number, error: unknown) => {
    const { status, message } = asDatabaseRefusal(error)
    answer(request, status, JSON.stringify(message))
  }

  let ending: Promise<void> | undefined
  const end = () => {
    socket.terminate()
    ending ??= (async () => {
      clearTimeout(expiry)
      for (const id of [...mine.keys()]) forget(id)
      // A failure has been reported, and the next start tries again.
      await farewells.carryOut(lane, session).catch(() => {})
    })()
    return ending
  }

  const tooLong = (beginning: string) => {
    const request = /"r":(\d+)/.exec(beginning)?.[1]
    if (request) refuse(Number(request), requests.tooLong(auth))
    else socket.close()
  }

  const { send, readAfter } = talkOver(socket, wire, share, {
    longest: () => requests.longest(auth),
    async heard(message) {
      let request: { t: string; d: { t?: string; r: number; a: string; b?: Body } } | null
      try {
        request = await readAfter(inLine(() => (isTooMuch(message) ? null : JSON.parse(message))))
        if (!request) return tooLong(message)
        const { t, d } = request
        if (t !== 'c' && (typeof d.r !== 'number' || typeof d.a !== 'string')) throw new TypeError('no request')
      } catch {
        send('{"t":"c","d":{"t":"e","d":"This is not a message of the protocol"}}')
        return socket.close()
      }
      const { t, d } = request
      if (t === 'c') {
        if (d?.t === 'p') send('{"t":"c","d":{"t":"o","d":{}}}')
        return
      }
      try {
        const action = Object.hasOwn(actions, d.a) && actions[d.a]
        if (!action) throw new DatabaseRefusal('invalid', `Unknown action "${d.a}"`)
        answer(d.r, 'ok', await action(d.b ?? {}))
      } catch (error) {
        refuse(d.r, error)
      }
    },
    tooLong,
    closed: end,
  })

  void welcome.then(() =>
    send(JSON.stringify({ t: 'c', d: { t: 'h', d: { ts: now(), v: '5', h: host, s: session } } })),
  )
  return { session, end, isOf: (uid: string) => auth?.uid === uid }
}

const readNow = async (found: Found): Promise<Buffer[]> => {
  if (found.size > MOST_AT_ONCE) throw tooMuchAtOnce()
  const pieces: Buffer[] = []
  for await (const piece of found.json()) pieces.push(piece)
  return pieces
}

const wrapped = ([start, end]: [string, string], data: Buffer[] | Found): LongMessage => {
  if (Array.isArray(data)) {
    const size = data.reduce((sum, piece) => sum + piece.length, 0)
    return { size, pieces: data.length + 2, text: [start, ...data, end] }
  }
  async function* text() {
    yield start
    yield* (data as Found).json()
    yield end
  }
  return { size: data.kept, pieces: data.pieces + 2, text: text() }
}
