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
/** Its first pull, which may take a while on a slow connection. */
let begun: Promise<void> | undefined

let sending: ReturnType<typeof setTimeout> | undefined
let starting: ReturnType<typeof setTimeout> | undefined

/** Changes wait for the next ones to come along. */
const sendSoon = () => {
  clearTimeout(sending)
  sending = setTimeout(() => session && void send(session), 1500)
}

// Firefox breaks off whatever still runs when a window has begun to close. A field that is being edited was left before this.
addEventListener('beforeunload', () => session && sendAtOnce(session, sendSoon))
document.addEventListener('visibilitychange', () => {
  if (!document.hidden || !session) return
  sendAtOnce(session, sendSoon)
  void send(session)
})

/** Resolves once a guest has an account of their own: until then, what they have stays on this device. */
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

/** Starts the sync of the signed-in account, once. Resolves when what is newest has been merged, or nobody answers; never fails. */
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
  // A full device may refuse it. It goes all the same, for as long as this window is there.
  await rememberDeletion(uid, deletion).catch(error => console.warn('[Velmora sync]', error))
  if (session) void send(session)
}

const silence = () => failure('A nuvem não responde agora.')

const inTime = <T>(work: Promise<T>, time = 30_000) =>
  Promise.race([work, new Promise<never>((_, fail) => setTimeout(() => fail(silence()), time))])

/** The session for an action of the person's. A connection that just broke, or came, gets a moment. */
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
  /** Whether threads are on their way from the cloud: what isn't here may still come. */
  isArriving: () => !!session?.online && (!session.begun || !!session.fetching),
  arrivalOf: (thread: Thread) => arrivalOf(session, thread),
  /** Something was changed here, and goes up with what comes next. */
  sendSoon,
  /** Sends what waits, as far as the cloud takes it now; never fails. */
  async sendNow() {
    if (session?.online) await send(session).catch(error => console.warn('[Velmora sync]', error))
  },
  /**
   * Removes a thread from the cloud and tells the other devices, which drop it: it was deleted here, or is this device's
   * alone from now on. Remembered until it is confirmed.
   */
  async removeThreadFromSync(thread: Thread) {
    const { syncId: id, updatedTs } = thread
    // One that was never used is taken up by nobody, and another device may hold a draft for it.
    if (!id || isVirginThread({ ...thread, id: 0 })) return
    const isPrivate = isVault(thread)
    await remove({ kind: 'threads', id, at: Math.max(now(), updatedTs), isPrivate, ...knownOf(thread) })
  },
  /**
   * Whether a thread that was taken away is gone on every device, only in the cloud yet, or back from there; "open" until
   * that is known.
   */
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
   * Removes every thread and folder of the cloud copy and leaves the marker on which each device drops its Synced
   * threads and folders, never its Vault threads, at its next sync. Rejects unless the cloud confirmed it.
   */
  wipeCloud: async () => wipe(await reachable()),
}

declare module '../kernel/services' {
  interface Services {
    /** The same threads on every device. */
    sync?: typeof sync
  }
}
services.sync = sync
