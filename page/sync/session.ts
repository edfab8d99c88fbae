import type { DatabaseReference, DataSnapshot } from 'firebase/database'
import type { Hosted } from '../account/hosted'
import { clock } from '../kernel/clock'
import { keep, kept } from '../kernel/kept'
import { redraw } from '../kernel/markup'
import type { Folder } from '../threads/folder'

/** What somebody knew of a thread: with anything else in it, it is not the one that they deleted. */
export interface Known {
  /** With their clocks. */
  messages?: Record<string, number>
  /** By their ids. Absent where an older program noted it. */
  files?: string[]
}

/** A thread or folder that the person deleted here. It is kept on the device until the cloud has confirmed it. */
export interface Deletion extends Known {
  kind: 'threads' | 'folders'
  id: string
  at: number
  /** Only the cloud's copy was to go, or went with a private thread that had once been that copy. */
  isPrivate?: boolean
}

/** One account's time with its cloud copy, from the sign-in to the logout. */
export interface Session {
  uid: string
  live: Hosted['live']
  /** A place in the account's own part of the live database. */
  at(path?: string): DatabaseReference
  online: boolean
  /** Whoever wakes up after a wait asks this first: nothing late may land in another account. */
  ended: boolean
  /** The first pull has been merged: only then anything goes up. */
  begun: boolean
  /** The last erasure of the whole account that this device has followed. */
  wiped: number
  /** The version of each thread in the cloud, by its name: a number that grows, and is negative once it was deleted. */
  versions: Map<string, number>
  /** Threads may be here whose versions the cloud has no more, which it is to get again. */
  isThinned: boolean
  /** Versions that nobody takes up, such as those of threads that were never used. */
  ignoredVersions: Map<string, number>
  /** Threads on their way up: what is heard of their versions is this device's own guess. */
  writing: Set<string>
  /** Something has come to the cloud since the last look. */
  isBehind?: boolean
  /** Threads that were deleted for good, with the time: their names never come back. */
  buried: Map<string, number>
  /** The folders that the cloud has, and the ids of those that were deleted. */
  folders: { present: Map<string, Folder>; buried: Set<string> }
  /** What this device deleted and the cloud has not confirmed: nothing of it is taken in meanwhile. */
  deleting: Map<string, Deletion>
  /** The person was told that the account has no room for more. */
  isFull?: boolean
  /** What runs now: changes on their way up, threads on their way down. */
  sending?: Promise<void>
  fetching?: Promise<void>
  /** How far this device last said that it has followed the account's deletions. */
  told?: number | null
  /** How far the slowest of the others has, once somebody asked. */
  slowest?: number
  /** What failed and waits to be tried again. */
  retrying: Set<(session: Session) => Promise<void>>
  /** The live database no longer tells of changes, and won't by itself. */
  interrupted(error: Error): void
  onOnline: (() => void)[]
  onEnd: (() => void)[]
}

/** The last known distance to the service's clock: a device has the common time from its start on, also offline. */
const OFFSET = 'velmora-clock-offset'
clock.offset = Number(kept(OFFSET)) || 0

export const openSession = ({ live, db }: Hosted, uid: string, interrupted: Session['interrupted']): Session => {
  const session: Session = {
    uid,
    live,
    at: path => live.ref(db, `users/${uid}${path ? `/${path}` : ''}`),
    online: false,
    ended: false,
    begun: false,
    wiped: 0,
    versions: new Map(),
    isThinned: true,
    ignoredVersions: new Map(),
    writing: new Set(),
    buried: new Map(),
    folders: { present: new Map(), buried: new Set() },
    deleting: new Map(),
    retrying: new Set(),
    interrupted,
    onOnline: [],
    onEnd: [],
  }
  session.onEnd.push(
    live.onValue(live.ref(db, '.info/serverTimeOffset'), snapshot => {
      // Before the first connection there is none.
      if (!snapshot.val()) return
      clock.offset = snapshot.val()
      keep(OFFSET, String(clock.offset))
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

export const notStored = () => new Error('The device stores nothing')

/** Tries something that failed once more after a minute, however often it has failed meanwhile. */
export const tryLater = (session: Session, work: (session: Session) => Promise<void>) => {
  if (session.retrying.has(work)) return
  session.retrying.add(work)
  const retry = setTimeout(() => {
    session.retrying.delete(work)
    void work(session)
  }, 60_000)
  session.onEnd.push(() => clearTimeout(retry))
}

/**
 * Hears what stands at a place, now and whenever that changes. Resolves once the first of it was carried out, and never after
 * the session's end.
 */
export const follow = <Found>(session: Session, path: string, heard: (found: Found | null) => unknown) =>
  new Promise<void>((done, fail) => {
    const { live, at, onEnd, interrupted, ended } = session
    const tell = async (found: DataSnapshot) => {
      if (session.ended) return
      await heard(found.val())
      done()
    }
    const lost = (error: Error) => {
      fail(error)
      interrupted(error)
    }
    // What could not be carried out, as on a device that stores nothing, is heard again later.
    if (!ended) onEnd.push(live.onValue(at(path), found => void tell(found).catch(lost), lost))
  })
