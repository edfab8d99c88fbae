import { redraw } from '../kernel/markup'

/*
 * A window that writes a message holds a lock with its name. What is stored of it meanwhile says that it broke off, and that
 * is true only once the lock is free: the window has closed.
 */

/** As much of a message as this is about. */
interface Written {
  mid: string
  isStreaming?: boolean
}

/** Browsers leave it out of pages that came over plain http. */
const locks: LockManager | undefined = globalThis.navigator?.locks
const PREFIX = 'velmora-message-'
const nameOf = (mid: string) => PREFIX + mid

const releases = new Map<string, () => void>()

export const letGo = ({ mid }: Written) => {
  releases.get(mid)?.()
  releases.delete(mid)
}

export const hold = (message: Written) => {
  const { mid } = message
  letGo(message)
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

/** Whether another window is writing this message right now, as far as it is known. */
export const isWrittenElsewhere = ({ mid }: Written) => elsewhere.has(mid)

/** Finds out whether a message that broke off did so, and draws it again when that changes. */
export const watch = async ({ mid, isStreaming }: Written) => {
  if (!locks || isStreaming || watched.has(mid)) return
  watched.add(mid)
  if ((await writtenElsewhere()).has(mid)) {
    elsewhere.add(mid)
    redraw()
    await locks.request(nameOf(mid), () => {})
    // What the other window stored at the end comes a moment later.
    await new Promise(done => setTimeout(done, 500))
    elsewhere.delete(mid)
    redraw()
  }
  watched.delete(mid)
}
