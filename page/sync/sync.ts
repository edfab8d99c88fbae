import type { DataSnapshot } from 'firebase/database'
import { type FirebaseClient, initFirebase } from '../account/firebase'
import { now } from '../kernel/clock'
import { translatedError } from '../kernel/language'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import type { ChatMessage } from '../threads/message'
import { isVault, type Thread } from '../threads/thread'
import { isVirginThread } from '../threads/virgin'
import { followWipes, knownContentOf, loadLastWipe, readDeletions, rememberDeletion, wipe } from './deletions'
import { downloadAll, downloadMissing, followThreads, lacksThreads } from './downloads'
import { followFolders, mergeFolders } from './folders'
import { threadsBySyncId } from './incoming'
import { followNewAnswers, isAnsweredElsewhere, noteNewAnswer } from './new-answers'
import { isDeletedEverywhere, reportDeletions, startPresence } from './presence'
import { findWrittenByOthers, isAllSent, send, sendAtOnce, uploadStateOf } from './sending'
import { type Deletion, endSession, openSession, type Session } from './session'

let session: Session | null = null
/** The session's first pull. */
let firstPull: Promise<void> | undefined

let sending: ReturnType<typeof setTimeout> | undefined
let starting: ReturnType<typeof setTimeout> | undefined

/** Debounced, so that changes are sent together. */
const sendSoon = () => {
  void findWrittenByOthers()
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
const untilMember = ({ live, db }: FirebaseClient, { uid, onEnd }: Session) =>
  new Promise<void>((done, fail) => {
    const checkRole = (role: DataSnapshot) => void (role.exists() && role.val() !== 'guest' && done())
    onEnd.push(live.onValue(live.ref(db, `roles/${uid}`), checkRole, fail))
  })

/** The first pull, in the order in which things build on each other; then everything is followed live. */
const pullAndFollow = async (session: Session) => {
  await loadLastWipe(session)
  if (!session.online) await new Promise<void>(done => session.onOnline.push(done))
  await readDeletions(session)
  await followWipes(session)
  await followFolders(session)
  await followThreads(session)
  if (session.ended) return
  session.hasPulled = true
  const syncNow = () => {
    void send(session)
    void downloadMissing(session)
  }
  syncNow()
  session.onOnline.push(syncNow)
  startPresence(session)
  followNewAnswers(session)
}

const syncStop = () => {
  clearTimeout(sending)
  clearTimeout(starting)
  if (!session) return
  if (session.hasPulled && isAllSent(session)) reportDeletions(session, null)
  endSession(session)
  session = null
}

/**
 * Starts the account's sync, unless it runs. Resolves when the newest threads are merged, soon if offline, and at once for a
 * guest; never rejects.
 */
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
    if (opened.ended) return
    console.error(`[Velmora sync] ${problem} (verifique as Regras do Realtime Database)`, error)
    syncStop()
    starting = setTimeout(syncInit, 10_000)
  }
  const opened = openSession(hosted, uid, startAgain('listener interrompido'))
  session = opened
  const isGuest = !!state.currentUser?.guest
  const pull = isGuest ? untilMember(hosted, opened).then(() => pullAndFollow(opened)) : pullAndFollow(opened)
  firstPull = pull.catch(startAgain('falha no pull inicial'))
  if (isGuest) return
  const whenOffline = new Promise<void>(done => setTimeout(() => opened.online || done(), 2500))
  await Promise.race([firstPull, whenOffline])
}

const remove = async (deletion: Deletion) => {
  const uid = state.currentUser?.userId
  if (typeof uid !== 'string') return
  session?.deleting.set(deletion.id, deletion)
  // A full device may refuse to store the deletion. It is carried out all the same, if this window stays open.
  await rememberDeletion(uid, deletion).catch(error => console.warn('[Velmora sync]', error))
  if (session) void send(session)
}

const noAnswerError = () => translatedError('A nuvem não responde agora.')

const withTimeout = <T>(work: Promise<T>, time = 30_000) =>
  Promise.race([work, new Promise<never>((_, fail) => setTimeout(() => fail(noAnswerError()), time))])

/** The session for something that the person has asked for. Waits a moment for a connection, and rejects without one. */
const reachableSession = async () => {
  const current = session
  if (current && !current.online) await withTimeout(new Promise<void>(done => current.onOnline.push(done)), 8000)
  if (current?.hasPulled === false) await withTimeout(firstPull!)
  if (!current?.hasPulled || current.ended) throw noAnswerError()
  return current
}

const sync = {
  syncInit,
  syncStop,
  /** Whether the account has a cloud copy, and the browser doesn't report being offline. The cloud may still not answer. */
  threadSyncAvailable: () => !!session && !state.currentUser?.guest && navigator.onLine !== false,
  /** Whether threads are still being downloaded, so that a missing one may yet come. A guest's are only on this device. */
  isArriving: () =>
    !!session?.online &&
    !state.currentUser?.guest &&
    (!session.hasPulled || (!!session.fetching && lacksThreads(session))),
  uploadStateOf: (thread: Thread) => uploadStateOf(session, thread),
  /** To be called when a failed answer is asked for again: until that ends, the account's other devices don't offer to. */
  noteNewAnswer: (thread: Thread, message: ChatMessage) => session && noteNewAnswer(session, thread, message),
  isAnsweredElsewhere: (message: ChatMessage) => !!session && isAnsweredElsewhere(session, message),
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
    await remove({ kind: 'threads', id, at: Math.max(now(), updatedTs), isPrivate, ...knownContentOf(thread) })
  },
  /** What became of a removed thread: "gone" everywhere, "deleted" in the cloud only, "back" from there, or "open" if unknown. */
  fateOf(syncId: string): 'gone' | 'deleted' | 'back' | 'open' {
    if (!session?.hasPulled || !session.online || session.fetching || session.deleting.has(syncId)) return 'open'
    const version = session.versions.get(syncId) ?? 0
    if (version <= 0 || version === session.ignoredVersions.get(syncId))
      return isDeletedEverywhere(session) ? 'gone' : 'deleted'
    return threadsBySyncId().has(syncId) ? 'back' : 'open'
  },
  removeFolderFromSync: (id: string) => remove({ kind: 'folders', id, at: now() }),
  /** Sends what waits, then reads the cloud copy whole again and merges it. Rejects when the cloud doesn't answer in time. */
  async pullAgain() {
    const session = await reachableSession()
    await withTimeout(send(session))
    await mergeFolders(session)
    await downloadAll(session)
  },
  /**
   * Deletes every thread and folder from the cloud and stores the time there. At its next sync, each device removes its Synced
   * threads and folders from before it, but not its Vault threads. Rejects unless the cloud has confirmed it.
   */
  wipeCloud: async () => wipe(await reachableSession()),
}

declare module '../kernel/services' {
  interface Services {
    /** Keeps the account's threads and folders the same on every device. */
    sync?: typeof sync
  }
}
services.sync = sync
