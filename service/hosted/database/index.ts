import type { IncomingMessage, Server } from 'node:http'
import { WebSocketServer } from 'ws'
import { addressOf } from '../../caller'
import { warnOperator } from '../../log'
import { type Memory, watchMemory } from '../../memory'
import type { Store } from '../../store'
import { connect, type DatabaseContext } from './connection'
import { keepFarewells } from './farewells'
import { keepListeners } from './listeners'
import { ACCOUNT_QUOTA, keepQuotas } from './quotas'
import { openRecords } from './records'
import { newRequestChecks, parseMerge, SERVICE } from './requests'
import { answerRest } from './rest'
import { parseRules } from './rules'
import { newClientQueue, newScheduler } from './scheduler'
import { MAX_FRAME_LENGTH } from './socket'
import { keysAt, valueAt } from './tree'
import { parsePath, withLists } from './value'

/** The host that the handshake names for reconnections, as far as a proxy tells it. Velmora's page ignores it. */
const hostOf = ({ headers }: IncomingMessage) =>
  String(headers['x-forwarded-host'] ?? headers.host ?? '')
    .split(',')[0]!
    .trim()

/** Answers a WebSocket request that arrived as a plain one, because a proxy dropped its upgrade. */
const upgradeRequired = () => {
  warnOperator(
    'The proxy passes on no WebSockets: until it does, nobody can sign up, and what people write stays on their devices.',
  )
  return new Response(null, { status: 426, headers: { Upgrade: 'websocket' } })
}

/** A live database that speaks the hosted one's protocol, so that its clients work with it. Kept in the service's store. */
export const openLiveDatabase = async ({
  store,
  rules,
  verify,
  quotaOf = () => ACCOUNT_QUOTA,
  memory = watchMemory(),
  now = Date.now,
}: {
  store: Store
  /** The parsed rules file, in the vendor's own format. */
  rules: unknown
  /** Whose token it is; null when it has expired or was forged. */
  verify: (token: string) => Promise<{ uid: string; token: Record<string, unknown> } | null>
  /** How many characters an account may store, or a room ("rooms/<code>"), or a sender of error reports ("reports/<uid>"). */
  quotaOf?: (part: string) => number
  /** Counts the memory of unfinished requests for the whole service. */
  memory?: Memory
  now?: () => number
}) => {
  const records = await openRecords(store)
  const quotas = await keepQuotas(store, quotaOf)
  const requests = newRequestChecks(parseRules(rules), quotas, now)
  const listeners = keepListeners(records)
  const scheduler = newScheduler(records, listeners.tell)
  const farewells = keepFarewells(records, scheduler, requests)
  const context: DatabaseContext = { records, scheduler, listeners, requests, farewells, memory, verify, now }
  await farewells.carryOutLeftOver(newClientQueue())

  const connections = new Map<string, ReturnType<typeof connect>>()
  // In ms. After a close, a lost network could keep the socket open for long. The types don't know this option yet.
  const timeouts = { closeTimeout: 1000 }
  const sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_FRAME_LENGTH, ...timeouts })
  let closing = false

  return {
    /** Reads for the service itself, without access rules. Null if there is nothing, or more than `most` characters. */
    get: (path: string, most?: number): Promise<unknown> =>
      scheduler.read(newClientQueue(), async () => {
        const place = parsePath(path)
        return most && (await records.sizeBelow(place, most)) > most ? null : withLists(await valueAt(records, place))
      }),

    /** The keys at a path, without reading what they hold. */
    keys: (path: string) => scheduler.read(newClientQueue(), () => keysAt(records, parsePath(path))),

    /** Writes new data by path, all of it or nothing. Null deletes; server values work as for the vendor's clients. */
    update: async (changes: Record<string, unknown>) =>
      scheduler.write(newClientQueue(), requests.change(SERVICE, parseMerge([], changes, Number.POSITIVE_INFINITY))),

    /** Replaces a value by what `change` returns, with no other write in between. If that is undefined, the value stays. */
    async transact(path: string, change: (old: unknown) => unknown) {
      const place = parsePath(path)
      let result = { committed: false, value: null as unknown }
      await scheduler.write(newClientQueue(), async (draft, before) => {
        const old = withLists(await valueAt(before, place))
        const next = change(old)
        if (next === undefined) {
          result = { committed: false, value: old }
          return []
        }
        const changes = await requests.change(SERVICE, [[place, next]])(draft, before)
        result = { committed: true, value: withLists(changes[0]!.value) }
        return changes
      })
      return result
    },

    /** Answers the upgrade of /.ws and refuses every other one. */
    attach(server: Server) {
      server.on('upgrade', (request, socket, head) => {
        const [path, search] = (request.url ?? '').split('?')
        if (closing || path !== '/.ws') socket.destroy()
        else
          sockets.handleUpgrade(request, socket, head, client => {
            // A client may reconnect before its loss is noticed: its old connection's farewells then have to come first.
            const before = connections.get(new URLSearchParams(search).get('ls') ?? '')
            const connection = connect(
              client,
              { host: hostOf(request), address: addressOf(request), wire: socket },
              Promise.resolve(before?.end()),
              context,
            )
            connections.set(connection.session, connection)
            client.on('close', async () => {
              await connection.end()
              connections.delete(connection.session)
            })
          })
      })
    },

    /** Answers /path.json, and resolves to null for other addresses. */
    rest: async (request: Request) =>
      request.headers.has('sec-websocket-key') ? upgradeRequired() : answerRest(request, context),

    /** Ends the connections of one account, as if its devices had lost them. */
    async disconnect(uid: string) {
      const ownConnections = [...connections.values()].filter(connection => connection.isOf(uid))
      await Promise.all(ownConnections.map(connection => connection.end()))
    },

    /** Ends every connection, and carries out the farewells of the clients. */
    async close() {
      closing = true
      await Promise.all([...connections.values()].map(connection => connection.end()))
      await scheduler.idle()
    },
  }
}

export type LiveDatabase = Awaited<ReturnType<typeof openLiveDatabase>>
/** The service's own access to the live database, be it this one or a hosted project's. */
export type LiveData = Pick<LiveDatabase, 'get' | 'keys' | 'update' | 'transact'>
