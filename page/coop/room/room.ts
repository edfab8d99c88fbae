import type { DatabaseReference, DataSnapshot } from 'firebase/database'
import { ROOM_PARTS } from '../../../common/rooms'
import { offlineError } from '../../account/call-service'
import { type FirebaseClient, initFirebase } from '../../account/firebase'

type RoomValue = ReturnType<DataSnapshot['val']>

/** This page's connection to one room in the live database. Paths are relative to the room, such as "meta/host". */
export interface Room {
  code: string
  /** This person's participant id. */
  selfId: string
  live: FirebaseClient['live']
  at(path?: string): DatabaseReference
  read(path: string): Promise<RoomValue>
  /** Writes several paths at once; null deletes one. */
  write(parts: Record<string, unknown>): Promise<void>
  /** Calls `listener` with the value at a path, at once and after each change, until this page leaves the room. */
  follow(path: string, listener: (value: RoomValue) => unknown): void
  /** Where the database client itself tells whether it is connected. */
  connection: DatabaseReference
  online: boolean
  /** True once this page has left the room. */
  ended: boolean
  /** Callbacks for whenever the connection is established, after this person was marked as online. */
  onReconnect: (() => void)[]
  onEnd: (() => void)[]
}

/** No I, O, 0 or 1: people read codes to each other. */
const SYMBOLS = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789'

export const coopGenRoomId = () =>
  Array.from(crypto.getRandomValues(new Uint8Array(8)), byte => SYMBOLS[byte & 31]).join('')

const TIMEOUT_MS = 10_000

/** Rejects if the room doesn't answer in time: the database client itself would wait for the network forever. */
export const withTimeout = <T>(answer: Promise<T>): Promise<T> =>
  Promise.race([answer, new Promise<never>((_, fail) => setTimeout(() => fail(offlineError()), TIMEOUT_MS))])

/** Gives access to a room. Nothing is read or written yet. */
export const findRoom = async (code: string, selfId: string): Promise<Room> => {
  const client = await initFirebase()
  if (!client) throw offlineError()
  const { live, db } = client
  const at = (path = '') => live.ref(db, `rooms/${code}/${path}`)
  const onEnd: Room['onEnd'] = []
  return {
    code,
    selfId,
    live,
    at,
    read: async path => (await withTimeout(live.get(at(path)))).val(),
    write: parts => live.update(at(), parts),
    follow: (path, listener) => void onEnd.push(live.onValue(at(path), part => void listener(part.val()))),
    connection: live.ref(db, '.info/connected'),
    online: false,
    ended: false,
    onReconnect: [],
    onEnd,
  }
}

/** The record of a free turn. `byHost`: the host took it from somebody who may still be waiting for an answer. */
export const freeTurn = ({ live, selfId }: Room, byHost = false) => ({
  holder: null,
  ts: live.serverTimestamp(),
  ...(byHost && { freedBy: selfId }),
})

/** Stops showing coding agents in the room, and deletes their events. Only the host may, and only while `meta/code` is set. */
export const hideAgents = ({ write }: Room) => write({ 'code/session': null, 'code/events': null, 'meta/code': null })

/** Whether the host has taken this person out of the room. */
export const wasRemoved = async ({ read, selfId }: Room) => (await read(`removed/${selfId}`)) === true

const ownOnline = ({ at, selfId }: Room) => at(`participants/${selfId}/online`)
const ownTyping = ({ at, selfId }: Room) => at(`typing/${selfId}`)

/** Marks this person as online, and has the database mark them as offline once the connection is lost. */
const markOnline = async (room: Room) => {
  const { live } = room
  await Promise.all([
    live.onDisconnect(ownOnline(room)).set(false),
    live.onDisconnect(ownTyping(room)).remove(),
    live.set(ownOnline(room), true),
  ])
  if (!room.ended) for (const callback of room.onReconnect) callback()
}

/** Adds this person to the room's participants, and marks them as online again after each lost connection. */
export const addSelf = async (room: Room, entry: Record<string, unknown>) => {
  const { live, read, write, selfId } = room
  const path = `participants/${selfId}`
  const existing = await read(path)
  // Somebody who returns keeps the name and the colour that the others know.
  const keptFields = existing && { name: existing.name, color: existing.color }
  const entered = { ...entry, ...keptFields, online: true, ts: live.serverTimestamp() }
  await withTimeout(write({ [path]: entered })).catch(error => {
    // The write may still arrive, and would show somebody who isn't there.
    void leaveRoom(room)
    throw error
  })
  const reportOnline = () => {
    if (!room.ended && room.online) void markOnline(room).catch(() => {}) // The room was removed, which `followMeta` handles.
  }
  room.onEnd.push(
    live.onValue(room.connection, connected => {
      room.online = connected.val() === true
      reportOnline()
    }),
  )
  // The database may notice late that another connection or window of this person is gone, and then mark them as offline.
  room.follow(`${path}/online`, online => online === false && reportOnline())
}

/** Leaves the room, or removes it for everybody. 'gone': it was removed already, and any write would create it anew. */
export const leaveRoom = async (room: Room, how: 'leave' | 'remove' | 'gone' = 'leave') => {
  if (room.ended) return
  for (const end of room.onEnd.splice(0)) end()
  room.ended = true
  const { live, write } = room
  const cancellations = [live.onDisconnect(ownOnline(room)).cancel(), live.onDisconnect(ownTyping(room)).cancel()]
  const writes = {
    leave: () => [live.set(ownOnline(room), false), live.remove(ownTyping(room))],
    remove: () => [write(Object.fromEntries(ROOM_PARTS.map(part => [part, null])))],
    gone: () => [],
  }[how]()
  for (const result of await Promise.allSettled([...cancellations, ...writes])) {
    if (result.status === 'rejected') console.warn('[coop] saída da sala:', result.reason)
  }
}
