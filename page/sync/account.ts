import type { DataSnapshot } from 'firebase/database'
import { type Hosted, initFirebase } from '../account/hosted'
import { now } from '../kernel/clock'
import { failure } from '../kernel/language'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { isVault, type Thread } from '../threads/thread'
import { isVirginThread } from '../threads/virgin'
import { followWipes, knownOf, readDeletions, recallWipe, rememberDeletion, wipe } from './deletions'
import { followFolders, mergeFolders } from './folders'
import { bringAll, bringMissing, followThreads } from './following'
import { threadsByName } from './incoming'
import { isFollowed, startPresence, tellFollowed } from './presence'
import { arrivalOf, isAllSaid, send, sendAtOnce } from './sending'
import { type Deletion, endSession, openSession, type Session } from './session'

let session: Session | null = null
/** The session's first pull. */
let begun: Promise<void> | undefined

let sending: ReturnType<typeof setTimeout> | undefined
let starting: ReturnType<typeof setTimeout> | undefined

/** Debounced, so that changes are sent together. */
const sendSoon = () => {
  clearTimeout(sending)
  sending = setTimeout(() => session && void send(session), 1500)
}

// Firefox cancels whatever still runs when a window begins to close. A field that was being edited has been saved by now.
addEventListener('beforeunload', () => session && sendAtOnce(session, sendSoon))
document.addEventListener('visibilitychange', () => {
  if (!document.hidden || !session) return
  sendAtOnce(session, sendSoon)
  void send(session)
})

/** Resolves once a guest has an account of their own. Until then, their threads stay on this device. */
const membership = ({ live, db }: Hosted, { uid, onEnd }: Session) =>
  new Promise<void>((done, fail) => {
    const hear = (role: DataSnapshot) => void (role.exists() && role.val() !== 'guest' && done())
    onEnd.push(live.onValue(live.ref(db, `roles/${uid}`), hear, fail))
  })

/** The first pull, in the order in which things build on each other; then everything is followed live. */
const begin = async (session: Session) => {
  await recallWipe(session)
  if (!session.online) await new Promise<void>(done => session.onOnline.push(done))
  await readDeletions(session)
  await followWipes(session)
  await followFolders(session)
  await followThreads(session)
  if (session.ended) return
  session.begun = true
  const goOn = () => {
    void send(session)
    void bringMissing(session)
  }
  goOn()
  session.onOnline.push(goOn)
  startPresence(session)
}

const syncStop = () => {
  clearTimeout(sending)
  clearTimeout(starting)
  if (!session) return
  if (session.begun && isAllSaid(session)) tellFollowed(session, null)
  endSession(session)
  session = null
}

/** Starts the account's sync, unless it runs. Resolves when the newest threads are merged, or soon if offline; never rejects. */
const syncInit = async (): Promise<void> => {
  const hosted = state.currentUser && (await initFirebase())
  const uid = state.currentUser?.userId
  if (!hosted || typeof uid !== 'string') {
    console.info('[Velmora sync] sync indisponível (sem Firebase pronto ou sem usuário logado) — modo 100% local.')
    return
  }
  if (session?.uid === uid) return
  syncStop()
  const startAgain = (problem: string) => (error: Error) => {
    if (mine.ended) return
    console.error(`[Velmora sync] ${problem} (verifique as Regras do Realtime Database)`, error)
    syncStop()
    starting = setTimeout(syncInit, 10_000)
  }
  const mine = openSession(hosted, uid, startAgain('listener interrompido'))
  session = mine
  const isGuest = !!state.currentUser?.guest
  const begins = isGuest ? membership(hosted, mine).then(() => begin(mine)) : begin(mine)
  begun = begins.catch(startAgain('falha no pull inicial'))
  if (isGuest) return
  const offline = new Promise<void>(done => setTimeout(() => mine.online || done(), 2500))
  await Promise.race([begun, offline])
}

const remove = async (deletion: Deletion) => {
  const uid = state.currentUser?.userId
  if (typeof uid !== 'string') return
  session?.deleting.set(deletion.id, deletion)
  // A full device may refuse to store the deletion. It is carried out all the same, if this window stays open.
  await rememberDeletion(uid, deletion).catch(error => console.warn('[Velmora sync]', error))
  if (session) void send(session)
}

const silence = () => failure('A nuvem não responde agora.')

const inTime = <T>(work: Promise<T>, time = 30_000) =>
  Promise.race([work, new Promise<never>((_, fail) => setTimeout(() => fail(silence()), time))])

/** The session for something that the person has asked for. Waits a moment for a connection, and rejects without one. */
const reachable = async () => {
  const mine = session
  if (mine && !mine.online) await inTime(new Promise<void>(done => mine.onOnline.push(done)), 8000)
  if (mine?.begun === false) await inTime(begun!)
  if (!mine?.begun || mine.ended) throw silence()
  return mine
}

const sync = {
  syncInit,
  syncStop,
  /** Whether the account's cloud copy can be reached now. */
  threadSyncAvailable: () => !!session && !state.currentUser?.guest && navigator.onLine !== false,
  /** Whether threads are still being downloaded, so that a missing one may yet come. */
  isArriving: () => !!session?.online && (!session.begun || !!session.fetching),
  arrivalOf: (thread: Thread) => arrivalOf(session, thread),
  /** To be called after a change, which is sent a moment later, together with others. */
  sendSoon,
  /** Sends all waiting changes if the cloud can be reached; never rejects. */
  async sendNow() {
    if (session?.online) await send(session).catch(error => console.warn('[Velmora sync]', error))
  },
  /** Deletes a thread from the cloud and the other devices, once it was deleted or made private here. Retried until confirmed. */
  async removeThreadFromSync(thread: Thread) {
    const { syncId: id, updatedTs } = thread
    // A thread that was never used stays in the cloud: no device downloads it, and one may have a draft for its own copy.
    if (!id || isVirginThread({ ...thread, id: 0 })) return
    const isPrivate = isVault(thread)
    await remove({ kind: 'threads', id, at: Math.max(now(), updatedTs), isPrivate, ...knownOf(thread) })
  },
  /** What became of a removed thread: "gone" everywhere, "deleted" in the cloud only, "back" from there, or "open" if unknown. */
  fateOf(syncId: string): 'gone' | 'deleted' | 'back' | 'open' {
    if (!session?.begun || !session.online || session.fetching || session.deleting.has(syncId)) return 'open'
    const version = session.versions.get(syncId) ?? 0
    if (version <= 0 || version === session.ignoredVersions.get(syncId)) return isFollowed(session) ? 'gone' : 'deleted'
    return threadsByName().has(syncId) ? 'back' : 'open'
  },
  removeFolderFromSync: (id: string) => remove({ kind: 'folders', id, at: now() }),
  /** Sends what waits, then reads the cloud copy whole again and merges it. Rejects when the cloud doesn't answer in time. */
  async pullAgain() {
    const session = await reachable()
    await inTime(send(session))
    await mergeFolders(session)
    await bringAll(session)
  },
  /**
   * Deletes every thread and folder from the cloud and leaves a marker. At its next sync, each device then removes its Synced
   * threads and folders, but not its Vault threads. Rejects unless the cloud has confirmed it.
   */
  wipeCloud: async () => wipe(await reachable()),
}

declare module '../kernel/services' {
  interface Services {
    /** Keeps the account's threads and folders the same on every device. */
    sync?: typeof sync
  }
}
services.sync = sync
