import { randomUUID } from 'node:crypto'
import type { Duplex } from 'node:stream'
import type { WebSocket } from 'ws'
import { report } from '../../log'
import type { Memory } from '../../memory'
import { inQueue } from '../../pause'
import type { Auth } from './expression'
import type { Farewells } from './farewells'
import { hashOf } from './hash'
import { changeEvent, eventEnvelope, type keepListeners, type Listener } from './listeners'
import { contentOf, parseQuery, type QueryWindow, select, sizeOf, windowOn } from './query'
import type { StoredRecords, StreamedValue } from './records'
import { parseMerge, type RequestChecks } from './requests'
import { asDatabaseRefusal, newClientQueue, type Scheduler } from './scheduler'
import { type LongMessage, openMessageSocket } from './socket'
import { DatabaseRefusal, isTooLarge, MAX_READ_CHARS, parsePath, readTooLarge } from './value'

/** What both WebSocket connections and REST requests work with. */
export interface DatabaseContext {
  records: StoredRecords
  scheduler: Scheduler
  listeners: ReturnType<typeof keepListeners>
  requests: RequestChecks
  farewells: Farewells
  memory: Memory
  verify(token: string): Promise<Auth>
  now(): number
}

/** Size up to which the first answer to a listener is read at once, so that it shows the data of a single moment. */
const MAX_SNAPSHOT_SIZE = 2 * 1024 * 1024
/** Most listeners of one account, on all its devices. A window of the page has some ten, and in a room ten more. */
const MAX_LISTENERS = 1000
/** Milliseconds between two checks whether a client's token is still valid. */
const TOKEN_CHECK_MS = 60_000

type Body = Record<string, unknown>

/**
 * One client's connection. Its handshake is sent once `welcome` resolves. `end` closes the connection, and resolves when the
 * client's farewells, its `onDisconnect` writes, are carried out.
 */
export const connect = (
  socket: WebSocket,
  { host, address, wire }: { host: string; address: string; wire: Duplex },
  welcome: Promise<void>,
  context: DatabaseContext,
) => {
  const { records, scheduler, listeners, requests, farewells, memory, verify, now } = context
  const session = randomUUID()
  const share = memory.open(address, () => socket.terminate())
  const queue = newClientQueue(share)
  const ownListeners = new Map<string, Listener>()
  let auth: Auth = null
  /** The token that `auth` was read from. */
  let token = ''
  let expiry: NodeJS.Timeout | undefined

  const forget = (id: string) => {
    const listener = ownListeners.get(id)
    if (!listener) return
    listeners.remove(listener)
    ownListeners.delete(id)
    listener.setWindow([])
    share.hold(-listener.size)
  }

  const idOf = ({ p, t }: Body) => `${t ?? ''}:${parsePath(p).join('/')}`

  const checkListeners = async () => {
    for (const listener of ownListeners.values()) await listener.recheckAccess()
  }

  /** Signs the client out when its token expires, or soon after a new password or the account's deletion has revoked it. */
  const watchToken = () => {
    clearTimeout(expiry)
    // The account's invitation may have been accepted since the last check.
    share.assignTo(requests.isLetIn(auth) ? auth!.uid : null)
    const watched = auth
    const end = Number(watched?.token.exp) * 1000
    if (!end) return
    expiry = setTimeout(
      async () => {
        // If the check fails, the token counts as valid until the next one.
        const isValid = now() < end && (await verify(token).catch(() => true))
        if (ending || auth !== watched) return
        if (isValid) return watchToken()
        void scheduler.read(queue, async () => {
          if (auth !== watched) return
          auth = null
          watchToken()
          send('{"t":"d","d":{"a":"ac","b":{"s":"expired_token","d":"The token has expired"}}}')
          await checkListeners()
        })
      },
      Math.min(Math.max(end - now(), 0), TOKEN_CHECK_MS),
    )
    expiry.unref()
  }

  const signIn = async ({ cred }: Body) => {
    const verified = await readAfter(
      scheduler.block(queue, async () => {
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
    await scheduler.read(queue, checkListeners)
    return JSON.stringify({ auth: verified.token })
  }

  const listen = async (body: Body) => {
    if (body.t !== undefined && typeof body.t !== 'number')
      throw new DatabaseRefusal('invalid', 'A tag must be a number')
    const account = auth?.uid ?? share.requester().name
    if (listeners.countOf(account) >= MAX_LISTENERS)
      throw new DatabaseRefusal('too_big', `An account can listen to ${MAX_LISTENERS} paths`)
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
      queue,
      setWindow(window) {
        share.hold(sizeOf(window) - sizeOf(listener.window))
        listener.window = window
      },
      // The client's query is kept twice: parsed, and in `revoked`.
      size: 1000 + 2 * revoked.length,
      send,
      accessPaths: await requests.allowRead(auth, path, records),
      async recheckAccess() {
        if (ownListeners.get(id) !== listener || (await requests.allowRead(auth, path, records).catch(() => null)))
          return
        forget(id)
        send(revoked)
      },
      fail(error) {
        report('Live database', error)
        socket.terminate()
      },
    }
    let window: QueryWindow = []
    if (query) {
      await listeners.settle(listener)
      const children = await select(records, path, query)
      window = windowOn(children)
      const content = contentOf(children)
      if ((await hashOf(content)) !== body.h) send(changeEvent('d', path, content, body.t))
    } else {
      const found = await records.find(path)
      // A long list is read while it is being sent. Changes made meanwhile follow it, and so the client ends up right.
      if (found.hash !== body.h)
        send(toLongMessage(eventEnvelope('d', path), found.size > MAX_SNAPSHOT_SIZE ? found : await readWhole(found)))
    }
    forget(id)
    if (ending) return '{}'
    ownListeners.set(id, listener)
    share.hold(listener.size)
    listener.setWindow(window)
    listeners.add(listener)
    return '{}'
  }

  const get = async ({ p, q }: Body) => {
    const path = parsePath(p)
    await requests.allowRead(auth, path, records)
    const isQuery = Object.keys(q ?? {}).some(key => key !== 'i')
    if (isQuery) return JSON.stringify(contentOf(await select(records, path, parseQuery(q))))
    return readWhole(await records.find(path))
  }

  const change = async (wanted: Parameters<RequestChecks['change']>[1], expected?: unknown) => {
    await scheduler.write(queue, (draft, before) => requests.change(auth, wanted, expected)(draft, before))
    return '""'
  }

  const actions: Record<string, (body: Body) => Promise<string | Buffer[]>> = {
    auth: signIn,
    gauth: signIn,
    unauth: () =>
      scheduler.read(queue, async () => {
        auth = null
        watchToken()
        await checkListeners()
        return '{}'
      }),
    q: body => scheduler.read(queue, () => listen(body)),
    n: body =>
      scheduler.read(queue, async () => {
        forget(idOf(body))
        return '{}'
      }),
    g: body => scheduler.read(queue, () => get(body)),
    p: async ({ p, d, h }) => change([[parsePath(p), d]], h),
    m: async ({ p, d, h }) => change(parseMerge(parsePath(p), d), h),
    o: async ({ p, d }) => farewells.add(queue, session, () => auth, [[parsePath(p), d]]),
    om: async ({ p, d }) => farewells.add(queue, session, () => auth, parseMerge(parsePath(p), d)),
    oc: async ({ p }) => farewells.cancel(queue, session, parsePath(p)),
    // Statistics of the client library, and app attestation, which only hosted projects use.
    s: async () => '{}',
    appcheck: async () => '{}',
    unappeck: async () => '{}',
  }

  const answer = (requestId: number, status: string, data: string | Buffer[]) => {
    const start = `{"t":"d","d":{"r":${requestId},"b":{"s":${JSON.stringify(status)},"d":`
    send(typeof data === 'string' ? `${start}${data}}}}` : toLongMessage([start, '}}}'], data))
  }

  const refuse = (requestId: number, error: unknown) => {
    const { status, message } = asDatabaseRefusal(error)
    answer(requestId, status, JSON.stringify(message))
  }

  let ending: Promise<void> | undefined
  const end = () => {
    socket.terminate()
    ending ??= (async () => {
      clearTimeout(expiry)
      for (const id of [...ownListeners.keys()]) forget(id)
      // A failure has been reported, and the next start tries again.
      await farewells.carryOut(queue, session).catch(() => {})
    })()
    return ending
  }

  const refuseTooLong = (beginning: string) => {
    const requestId = /"r":(\d+)/.exec(beginning)?.[1]
    if (requestId) refuse(Number(requestId), requests.tooLong(auth))
    else socket.close()
  }

  const { send, readAfter } = openMessageSocket(socket, wire, share, {
    maxLength: () => requests.longest(auth),
    async onMessage(message) {
      let request: { t: string; d: { t?: string; r: number; a: string; b?: Body } } | null
      try {
        request = await readAfter(inQueue(() => (isTooLarge(message) ? null : JSON.parse(message))))
        if (!request) return refuseTooLong(message)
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
    onTooLong: refuseTooLong,
    onClose: end,
  })

  void welcome.then(() =>
    send(JSON.stringify({ t: 'c', d: { t: 'h', d: { ts: now(), v: '5', h: host, s: session } } })),
  )
  return { session, end, isOf: (uid: string) => auth?.uid === uid }
}

const readWhole = async (found: StreamedValue): Promise<Buffer[]> => {
  if (found.size > MAX_READ_CHARS) throw readTooLarge()
  const pieces: Buffer[] = []
  for await (const piece of found.json()) pieces.push(piece)
  return pieces
}

const toLongMessage = ([start, end]: [string, string], data: Buffer[] | StreamedValue): LongMessage => {
  if (Array.isArray(data)) {
    const size = data.reduce((sum, piece) => sum + piece.length, 0)
    return { size, pieces: data.length + 2, text: [start, ...data, end] }
  }
  async function* text() {
    yield start
    yield* (data as StreamedValue).json()
    yield end
  }
  return { size: data.memorySize, pieces: data.pieces + 2, text: text() }
}
