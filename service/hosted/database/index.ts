import type { IncomingMessage, Server } from 'node:http'
import { WebSocketServer } from 'ws'
import { addressOf } from '../../caller'
import { advise } from '../../log'
import { type Memory, watchMemory } from '../../memory'
import type { Store } from '../../store'
import { connect, type Parts } from './connection'
import { keepFarewells } from './farewells'
import { keepListeners } from './listeners'
import { keepQuotas, QUOTA } from './quotas'
import { openRecords } from './records'
import { partsOf, SERVICE, underRules } from './requests'
import { answerRest } from './rest'
import { parseRules } from './rules'
import { FRAME } from './socket'
import { keysAt, valueAt } from './tree'
import { newLane, takeTurns } from './turns'
import { parsePath, withLists } from './value'

/** The host that clients come back to, as far as a proxy tells it. The page knows better, and stays where it is. */
const hostOf = ({ headers }: IncomingMessage) =>
  String(headers['x-forwarded-host'] ?? headers.host ?? '')
    .split(',')[0]!
    .trim()

/** Answers a browser that asked for a live connection, of which only a plain request has arrived. */
const cutOff = () => {
  advise(
    'The proxy passes on no WebSockets: until it does, nobody can sign up, and what people write stays on their devices.',
  )
  return new Response(null, { status: 426, headers: { Upgrade: 'websocket' } })
}

/** A live database that the vendor's own clients take for theirs, kept in the service's store. */
export const openLiveDatabase = async ({
  store,
  rules,
  verify,
  quotaOf = () => QUOTA,
  memory = watchMemory(),
  now = Date.now,
}: {
  store: Store
  /** The parsed rules file, in the vendor's own format. */
  rules: unknown
  /** Whose token it is; null when it has expired or was forged. */
  verify: (token: string) => Promise<{ uid: string; token: Record<string, unknown> } | null>
  /** How many characters an account may store, or a room, which is asked for as "rooms/<code>". */
  quotaOf?: (part: string) => number
  /** Where the whole service counts what is unfinished. */
  memory?: Memory
  now?: () => number
}) => {
  const records = await openRecords(store)
  const quotas = await keepQuotas(store, quotaOf)
  const requests = underRules(parseRules(rules), quotas, now)
  const listeners = keepListeners(records)
  const turns = takeTurns(records, listeners.tell)
  const farewells = keepFarewells(records, turns, requests)
  const parts: Parts = { records, turns, listeners, requests, farewells, memory, verify, now }
  await farewells.carryOutLeftOver(newLane())

  const connections = new Map<string, ReturnType<typeof connect>>()
  // Whoever said goodbye is gone, even when a lost network keeps their line open. The types don't know this option yet.
  const patience = { closeTimeout: 1000 }
  const sockets = new WebSocketServer({ noServer: true, maxPayload: FRAME, ...patience })
  let closing = false

  return {
    /** The service's own access, for which no rules apply. Null where there is nothing, or more than `most` characters. */
    get: (path: string, most?: number): Promise<unknown> =>
      turns.read(newLane(), async () => {
        const place = parsePath(path)
        return most && (await records.sizeBelow(place, most)) > most ? null : withLists(await valueAt(records, place))
      }),

    /** The keys of what lies there, without reading it. */
    names: (path: string) => turns.read(newLane(), () => keysAt(records, parsePath(path))),

    /** New data by path, all or nothing. Null deletes; server values work as for the vendor's clients. */
    update: async (changes: Record<string, unknown>) =>
      turns.write(newLane(), requests.change(SERVICE, partsOf([], changes, Number.POSITIVE_INFINITY))),

    /** Replaces a value by what `change` makes of it, with no other write in between; undefined leaves it. */
    async transact(path: string, change: (old: unknown) => unknown) {
      const place = parsePath(path)
      let result = { committed: false, value: null as unknown }
      await turns.write(newLane(), async (draft, before) => {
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
            // A client that comes back may be faster than the news of its loss: its last words come before its first.
            const before = connections.get(new URLSearchParams(search).get('ls') ?? '')
            const connection = connect(
              client,
              { host: hostOf(request), address: addressOf(request), wire: socket },
              Promise.resolve(before?.end()),
              parts,
            )
            connections.set(connection.session, connection)
            client.on('close', async () => {
              await connection.end()
              connections.delete(connection.session)
            })
          })
      })
    },

    /** Answers /path.json, and gives null for other addresses. */
    rest: async (request: Request) =>
      request.headers.has('sec-websocket-key') ? cutOff() : answerRest(request, parts),

    /** Ends the connections of one account, as if its devices had lost them. */
    async disconnect(uid: string) {
      const theirs = [...connections.values()].filter(connection => connection.isOf(uid))
      await Promise.all(theirs.map(connection => connection.end()))
    },

    /** Ends every connection; whatever they left to be written is stored. */
    async close() {
      closing = true
      await Promise.all([...connections.values()].map(connection => connection.end()))
      await turns.idle()
    },
  }
}

export type LiveDatabase = Awaited<ReturnType<typeof openLiveDatabase>>
/** What the service itself does there, be it this one or a hosted project's. */
export type LiveData = Pick<LiveDatabase, 'get' | 'names' | 'update' | 'transact'>
