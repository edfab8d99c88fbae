import { redraw } from '../kernel/markup'

/*
 * A window that writes a message holds a lock named after it. Meanwhile, the message is stored as interrupted. That is only true
 * if the lock is free: then the window has closed.
 */

/** The fields of a message that matter here. */
interface Written {
  mid: string
  isStreaming?: boolean
}

/** Undefined in pages that were loaded over plain HTTP. */
const locks: LockManager | undefined = globalThis.navigator?.locks
const PREFIX = 'velmora-message-'
const nameOf = (mid: string) => PREFIX + mid

const releases = new Map<string, () => void>()

export const releaseLock = ({ mid }: Written) => {
  releases.get(mid)?.()
  releases.delete(mid)
}

export const holdLock = (message: Written) => {
  const { mid } = message
  releaseLock(message)
  const held = new Promise<void>(release => releases.set(mid, release))
  void locks?.request(nameOf(mid), () => held)
}

/** All messages that other windows are writing right now, by their `mid`. */
export const writtenElsewhere = async () => {
  const { held = [] } = (await locks?.query()) ?? {}
  const names = held.flatMap(({ name = '' }) => (name.startsWith(PREFIX) ? [name.slice(PREFIX.length)] : []))
  return new Set(names.filter(mid => !releases.has(mid)))
}

const watched = new Set<string>()
const elsewhere = new Set<string>()

/** Whether another window is writing this message, as far as `watchLock` has found out. */
export const isWrittenElsewhere = ({ mid }: Written) => elsewhere.has(mid)

/** Finds out whether another window is still writing a message that is stored as interrupted, and redraws when that changes. */
export const watchLock = async ({ mid, isStreaming }: Written) => {
  if (!locks || isStreaming || watched.has(mid)) return
  watched.add(mid)
  if ((await writtenElsewhere()).has(mid)) {
    elsewhere.add(mid)
    redraw()
    await locks.request(nameOf(mid), () => {})
    // The finished message arrives a moment after the lock is free.
    await new Promise(done => setTimeout(done, 500))
    elsewhere.delete(mid)
    redraw()
  }
  watched.delete(mid)
}
