import type { DataSnapshot } from 'firebase/database'
import { type Hosted, initFirebase } from '../account/hosted'
import { now } from '../kernel/clock'
import { t } from '../kernel/language'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { getThreadKind, type Thread } from '../threads/thread'
import { isVirginThread } from '../threads/virgin'
import { followWipes, knownOf, readDeletions, recallWipe, rememberDeletion, wipe } from './deletions'
import { followFolders, mergeFolders } from './folders'
import { bringAll, bringMissing, followThreads } from './following'
import { threadsByName } from './incoming'
import { isFollowed, startPresence, tellFollowed } from './presence'
import { type Arrival, arrivalOf, isAllSaid, send, sendAtOnce } from './sending'
import { type Deletion, endSession, openSession, type Session } from './session'

declare module '../kernel/services' {
  interface Services {
    /** The same threads on every device. */
    sync?: {
      /** Resolves when the first pull is merged; never fails. */
      syncInit(): Promise<void>
      syncStop(): void
      threadChanged(thread: Thread): void
      foldersChanged(): void
      /**
       * Removes a thread from the cloud and tells the other devices, which drop it: it was deleted here, or is this device's
       * alone from now on. Remembered until it is confirmed.
       */
      removeThreadFromSync(thread: Thread): Promise<void>
      /**
       * Whether a thread that was taken away is gone on every device, only in the cloud yet, or back from there; "open" until
       * that is known.
       */
      fateOf(syncId: string): 'gone' | 'deleted' | 'back' | 'open'
      removeFolderFromSync(id: string): Promise<void>
      /** Whether the account's cloud copy can be reached now. */
      threadSyncAvailable(): boolean
      /** Whether threads are on their way from the cloud: what isn't here may still come. */
      isArriving(): boolean
      arrivalOf(thread: Thread): Arrival
      /** Sends what waits. Rejects when the cloud doesn't answer in time. */
      confirmInCloud(): Promise<void>
      /** Reads the cloud copy whole again and merges it. Unlike `syncInit` it rejects when that fails. */
      pullAgain(): Promise<void>
      /**
       * Removes every thread and folder of the cloud copy and leaves the marker on which each device drops its Synced
       * threads and folders, never its Vault threads, at its next sync. Rejects unless the cloud confirmed it.
       */
      wipeCloud(): Promise<void>
    }
  }
}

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
  if (session?.begun && isAllSaid(session)) tellFollowed(session, null)
  if (session) endSession(session)
  session = null
}

/** Starts the sync of the signed-in account, once. Resolves when what is newest has been merged, or nobody answers. */
const syncInit = async () => {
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

const silence = () => new Error(t('A nuvem não responde agora.'))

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

services.sync = {
  syncInit,
  syncStop,
  threadSyncAvailable: () => !!session && !state.currentUser?.guest && navigator.onLine !== false,
  isArriving: () => !!session?.online && (!session.begun || !!session.fetching),
  arrivalOf: thread => arrivalOf(session, thread),
  threadChanged(thread) {
    session?.changed.add(thread)
    sendSoon()
  },
  foldersChanged: sendSoon,
  async removeThreadFromSync(thread) {
    const { syncId: id, updatedTs } = thread
    session?.changed.delete(thread)
    // One that was never used is taken up by nobody, and another device may hold a draft for it.
    if (!id || isVirginThread({ ...thread, id: 0 })) return
    const isPrivate = getThreadKind(thread) === 'cofre'
    await remove({ kind: 'threads', id, at: Math.max(now(), updatedTs), isPrivate, ...knownOf(thread) })
  },
  fateOf(syncId) {
    if (!session?.begun || !session.online || session.fetching || session.deleting.has(syncId)) return 'open'
    const version = session.versions.get(syncId) ?? 0
    if (version <= 0 || version === session.ignoredVersions.get(syncId)) return isFollowed(session) ? 'gone' : 'deleted'
    return threadsByName().has(syncId) ? 'back' : 'open'
  },
  removeFolderFromSync(id) {
    const seen = session?.folders.present.get(id)?.updatedTs ?? 0
    return remove({ kind: 'folders', id, at: Math.max(now(), seen) })
  },
  confirmInCloud: async () => inTime(send(await reachable())),
  async pullAgain() {
    const session = await reachable()
    await mergeFolders(session)
    await bringAll(session)
  },
  wipeCloud: async () => wipe(await reachable()),
}
