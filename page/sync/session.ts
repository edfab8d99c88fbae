import type { DatabaseReference, DataSnapshot } from 'firebase/database'
import type { FirebaseClient } from '../account/firebase'
import { clock } from '../kernel/clock'
import { readLocal, writeLocal } from '../kernel/local-storage'
import { redraw } from '../kernel/markup'
import type { Folder } from '../threads/folder'
import type { Thread } from '../threads/thread'

/** What the person could see of a thread when deleting it. A copy that holds more is not deleted. */
export interface KnownContent {
  /** The time of each message's last change, by `mid`. */
  messages?: Record<string, number>
  /** The `fid`s of files. Absent if an older version has stored this. */
  files?: string[]
}

/** The deletion of a thread or folder on this device, which stores it until the cloud has confirmed it. */
export interface Deletion extends KnownContent {
  kind: 'threads' | 'folders'
  id: string
  at: number
  /** The thread was a Vault thread by then, so the cloud only has an earlier copy of it. */
  isPrivate?: boolean
}

/** The sync of one account, from sign-in to sign-out. */
export interface Session {
  uid: string
  live: FirebaseClient['live']
  /** A reference to a path below the account's own node in the live database. */
  at(path?: string): DatabaseReference
  online: boolean
  /** To be checked after each `await`: `state` may belong to another account by then. */
  ended: boolean
  /** The first pull has been merged. Nothing is uploaded before. */
  hasPulled: boolean
  /** The time of the last erasure of the account's cloud data that this device has carried out. */
  wiped: number
  /** The version of each thread in the cloud, by `syncId`. It grows with each change, and is negative after a deletion. */
  versions: Map<string, number>
  /** The cloud may have lost versions, as after an erasure. Threads that it had are then uploaded again. */
  mayCloudLackThreads: boolean
  /** Versions in the cloud that this device doesn't download, such as those of unused threads. */
  ignoredVersions: Map<string, number>
  /** The `syncId`s of threads that are being uploaded. `versions` has their new version before the cloud has accepted it. */
  uploading: Set<string>
  /** The cloud has changed since the last search for missing threads. */
  hasCloudChanged?: boolean
  /** When threads were deleted for good, by `syncId`. Such a `syncId` is never used again. */
  buried: Map<string, number>
  /** The folders that the cloud has, and the ids of those that were deleted. */
  folders: { present: Map<string, Folder>; buried: Set<string> }
  /** The failed answers that this device is asking for again, with their threads, and those of other devices: see `noteNewAnswer`. */
  newAnswers: Map<string, Thread>
  answeredElsewhere: Set<string>
  /** Deletions that the cloud has not confirmed, by id. What they delete isn't downloaded meanwhile. */
  deleting: Map<string, Deletion>
  /** The person was told that the account has no room for more. */
  isFull?: boolean
  /** The upload and the download that are running. */
  sending?: Promise<void>
  fetching?: Promise<void>
  /** What this device last reported as `Device.followed`. */
  reportedFollowed?: number | null
  /** The lowest `Device.followed` of the account's other devices. Undefined until `isDeletedEverywhere` is first called. */
  lowestFollowed?: number
  /** Failed work that will be tried again. */
  retrying: Set<(session: Session) => Promise<void>>
  /** To be called when a listener of the live database has failed, since it doesn't recover by itself. */
  onListenerError(error: Error): void
  onOnline: (() => void)[]
  onEnd: (() => void)[]
}

/** The key of the last known offset to the service's clock. With it, times are right from the start, even offline. */
const CLOCK_OFFSET_KEY = 'velmora-clock-offset'
clock.offset = Number(readLocal(CLOCK_OFFSET_KEY)) || 0

export const openSession = (
  { live, db }: FirebaseClient,
  uid: string,
  onListenerError: Session['onListenerError'],
): Session => {
  const session: Session = {
    uid,
    live,
    at: path => live.ref(db, `users/${uid}${path ? `/${path}` : ''}`),
    online: false,
    ended: false,
    hasPulled: false,
    wiped: 0,
    versions: new Map(),
    mayCloudLackThreads: true,
    ignoredVersions: new Map(),
    uploading: new Set(),
    buried: new Map(),
    folders: { present: new Map(), buried: new Set() },
    newAnswers: new Map(),
    answeredElsewhere: new Set(),
    deleting: new Map(),
    retrying: new Set(),
    onListenerError,
    onOnline: [],
    onEnd: [],
  }
  session.onEnd.push(
    live.onValue(live.ref(db, '.info/serverTimeOffset'), snapshot => {
      // Before the first connection, the offset is unknown.
      if (snapshot.val() === null) return
      clock.offset = snapshot.val()
      writeLocal(CLOCK_OFFSET_KEY, String(clock.offset))
    }),
    live.onValue(live.ref(db, '.info/connected'), snapshot => {
      session.online = snapshot.val() === true
      redraw()
      if (session.online) for (const then of [...session.onOnline]) then()
    }),
  )
  return session
}

export const endSession = (session: Session) => {
  session.ended = true
  for (const end of session.onEnd.splice(0)) {
    try {
      end()
    } catch (error) {
      console.error('[Velmora sync] falha ao desligar o listener', error)
    }
  }
}

export const notStoredError = () => new Error('The device stores nothing')

/** Tries failed work again after a minute, only once for all its failures until then. */
export const tryLater = (session: Session, work: (session: Session) => Promise<void>) => {
  if (session.retrying.has(work)) return
  session.retrying.add(work)
  const timer = setTimeout(() => {
    session.retrying.delete(work)
    void work(session)
  }, 60_000)
  session.onEnd.push(() => clearTimeout(timer))
}

/**
 * Calls `callback` with the value of a path, now and after each change. Resolves after the first call, unless the session ends
 * before.
 */
export const watchPath = <Found>(session: Session, path: string, callback: (found: Found | null) => unknown) =>
  new Promise<void>((done, fail) => {
    const { live, at, onEnd, onListenerError, ended } = session
    const handle = async (found: DataSnapshot) => {
      if (session.ended) return
      await callback(found.val())
      done()
    }
    const onError = (error: Error) => {
      fail(error)
      onListenerError(error)
    }
    // If `callback` fails, as on a full device, the sync starts again later and calls it anew.
    if (!ended) onEnd.push(live.onValue(at(path), found => void handle(found).catch(onError), onError))
  })
