import type { DatabaseReference, DataSnapshot } from 'firebase/database'
import { ROOM_PARTS } from '../../../common/rooms'
import { offline } from '../../account/ask'
import { type Hosted, initFirebase } from '../../account/hosted'

type Told = ReturnType<DataSnapshot['val']>

/** This page's place in one room of the live database, whose parts have paths such as "meta/host". */
export interface Room {
  code: string
  /** The own participant id. */
  selfId: string
  live: Hosted['live']
  at(path?: string): DatabaseReference
  read(path: string): Promise<Told>
  /** Writes several parts at once, or takes them away with null. */
  write(parts: Record<string, unknown>): Promise<void>
  /** Hears what a part says, now and whenever that changes, until this page leaves the room. */
  follow(path: string, hear: (told: Told) => unknown): void
  /** Where the client itself says whether it is connected. */
  connection: DatabaseReference
  online: boolean
  /** This page has left it. */
  ended: boolean
  /** Runs whenever the connection is there again, after the others were told that this person is. */
  onBack: (() => void)[]
  onEnd: (() => void)[]
}

/** No I, O, 0 or 1: people read codes to each other. */
const SYMBOLS = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789'

export const coopGenRoomId = () =>
  Array.from(crypto.getRandomValues(new Uint8Array(8)), byte => SYMBOLS[byte & 31]).join('')

const PATIENCE = 10_000

/** What the room answers, or a failure: the client itself waits for the network for ever. */
export const soon = <T>(answer: Promise<T>): Promise<T> =>
  Promise.race([answer, new Promise<never>((_, fail) => setTimeout(() => fail(offline()), PATIENCE))])

/** The way to a room, into which nothing was written yet. */
export const findRoom = async (code: string, selfId: string): Promise<Room> => {
  const client = await initFirebase()
  if (!client) throw offline()
  const { live, db } = client
  const at = (path = '') => live.ref(db, `rooms/${code}/${path}`)
  const onEnd: Room['onEnd'] = []
  return {
    code,
    selfId,
    live,
    at,
    read: async path => (await soon(live.get(at(path)))).val(),
    write: parts => live.update(at(), parts),
    follow: (path, hear) => void onEnd.push(live.onValue(at(path), part => void hear(part.val()))),
    connection: live.ref(db, '.info/connected'),
    online: false,
    ended: false,
    onBack: [],
    onEnd,
  }
}

/** A turn that nobody has. `byHost`: the host took it back from somebody who may still wait for an answer. */
export const freeTurn = ({ live, selfId }: Room, byHost = false) => ({
  holder: null,
  ts: live.serverTimestamp(),
  ...(byHost && { freedBy: selfId }),
})

/** Shows the room no coding agents any more, and takes back what it has heard of them. Only its host can, while it shows some. */
export const hideAgents = ({ write }: Room) => write({ 'code/session': null, 'code/events': null, 'meta/code': null })

/** Whether the host has taken this person out of the room. */
export const wasRemoved = async ({ read, selfId }: Room) => (await read(`removed/${selfId}`)) === true

const ownOnline = ({ at, selfId }: Room) => at(`participants/${selfId}/online`)
const ownTyping = ({ at, selfId }: Room) => at(`typing/${selfId}`)

/** Says that this person is here, and has the database say so when they are no more. */
const beHere = async (room: Room) => {
  const { live } = room
  await Promise.all([
    live.onDisconnect(ownOnline(room)).set(false),
    live.onDisconnect(ownTyping(room)).remove(),
    live.set(ownOnline(room), true),
  ])
  if (!room.ended) for (const then of room.onBack) then()
}

/** Takes a place in the room, and takes it again whenever the connection was lost. */
export const standIn = async (room: Room, entry: Record<string, unknown>) => {
  const { live, read, write, selfId } = room
  const place = `participants/${selfId}`
  const known = await read(place)
  // Whoever comes back is who the others know.
  const same = known && { name: known.name, color: known.color }
  const entered = { ...entry, ...same, online: true, ts: live.serverTimestamp() }
  await soon(write({ [place]: entered })).catch(error => {
    // It may still arrive, and nobody would be there.
    void leaveRoom(room)
    throw error
  })
  const here = () => {
    if (!room.ended && room.online) void beHere(room).catch(() => {}) // The room has gone, which its description tells.
  }
  room.onEnd.push(
    live.onValue(room.connection, connected => {
      room.online = connected.val() === true
      here()
    }),
  )
  // The end of a lost connection may be noticed after the next one has begun, and so may that of another window.
  room.follow(`${place}/online`, online => online === false && here())
}

/** Leaves the room, or ends it for everybody. Nothing is written into one that has gone: it would begin again. */
export const leaveRoom = async (room: Room, how: 'leave' | 'remove' | 'gone' = 'leave') => {
  if (room.ended) return
  for (const end of room.onEnd.splice(0)) end()
  room.ended = true
  const { live, write } = room
  const farewells = [live.onDisconnect(ownOnline(room)).cancel(), live.onDisconnect(ownTyping(room)).cancel()]
  const words = {
    leave: () => [live.set(ownOnline(room), false), live.remove(ownTyping(room))],
    remove: () => [write(Object.fromEntries(ROOM_PARTS.map(part => [part, null])))],
    gone: () => [],
  }[how]()
  for (const result of await Promise.allSettled([...farewells, ...words])) {
    if (result.status === 'rejected') console.warn('[coop] saída da sala:', result.reason)
  }
}
