import { hasWorked } from './database'
import { forget, isOlder, keep, kept, timeAfter } from './kept'

/*
 * A stray is a record that the database refused, kept in local storage under the same key. It is newer than the database's
 * record, and read in its place until the database has taken it. An empty one marks a deletion.
 */

export const strayOf = (key: string) => kept(key) ?? undefined

export const strayKeys = (prefix = 'pendrel-') => {
  try {
    return Object.keys(localStorage).filter(key => key.startsWith(prefix))
  } catch {
    // No local storage, so nothing was ever written there.
    return []
  }
}

export const straysOf = (prefix: string) => strayKeys(prefix).map(key => ({ key, value: kept(key)! }))

/** Key in local storage for the time at which the strays last changed. */
const LAST = 'velmora-strays'
/** Key in the database for the `LAST` of the strays that it has taken. */
export const TAKEN = `${LAST}-taken`

const noteChange = () => {
  const time = `${timeAfter(LAST)}`
  localStorage.setItem(LAST, time)
  return time
}

export const setStray = (key: string, value: string) => {
  noteChange()
  if (value || hasWorked()) localStorage.setItem(key, value)
  else localStorage.removeItem(key)
}

/**
 * Removes strays once the database has taken them or something newer, but not what another window has replaced meanwhile. If none
 * are left, returns the time to store in the database as `TAKEN`.
 */
export const forgetStrays = (keys: string[], strays: (string | undefined)[]) => {
  const old = keys.filter((key, at) => strays[at] !== undefined && strayOf(key) === strays[at])
  for (const key of old) forget(key)
  // Also sets `LAST`: earlier versions of the program don't when they add strays, which would then count as older than `TAKEN`.
  return old.length && !strayKeys().length ? noteChange() : undefined
}

/** Removes all strays if local storage is in an older state than `taken`, as it can be after a crash. */
export const forgetOld = (taken?: string) => {
  if (!taken || !isOlder(LAST, Number(taken))) return
  for (const key of strayKeys()) forget(key)
  keep(LAST, taken)
}
