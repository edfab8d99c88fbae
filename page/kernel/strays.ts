import { hasOpenedDatabase } from './database'
import { isLocalOlder, nextChangeTime, readLocal, removeLocal, writeLocal } from './local-storage'

/*
 * A stray is a record that the database refused, or that was stored while the page closed. Local storage keeps it under the same
 * key. It is newer than the database's record, and read in its place until the database has taken it. An empty one marks a
 * deletion.
 */

export const strayOf = (key: string) => readLocal(key) ?? undefined

export const strayKeys = (prefix = 'pendrel-') => {
  try {
    return Object.keys(localStorage).filter(key => key.startsWith(prefix))
  } catch {
    // No local storage, so nothing was ever written there.
    return []
  }
}

export const straysOf = (prefix: string) => strayKeys(prefix).map(key => ({ key, value: readLocal(key)! }))

/** Key in local storage for the time at which the strays last changed. */
const CHANGED_KEY = 'velmora-strays'
/** Key in the database for the `CHANGED_KEY` of the strays that it has taken. */
export const TAKEN_KEY = `${CHANGED_KEY}-taken`

const noteChange = () => {
  const time = `${nextChangeTime(CHANGED_KEY)}`
  localStorage.setItem(CHANGED_KEY, time)
  return time
}

export const setStray = (key: string, value: string) => {
  noteChange()
  if (value || hasOpenedDatabase()) localStorage.setItem(key, value)
  else localStorage.removeItem(key)
}

/**
 * Removes strays once the database has taken them or something newer, but not what another window has replaced meanwhile. If none
 * are left, returns the time to store in the database as `TAKEN_KEY`.
 */
export const forgetStrays = (keys: string[], strays: (string | undefined)[]) => {
  const old = keys.filter((key, at) => strays[at] !== undefined && strayOf(key) === strays[at])
  for (const key of old) removeLocal(key)
  // Also sets `CHANGED_KEY`. Earlier versions of the program don't set it when they add strays, which would then count as old.
  return old.length && !strayKeys().length ? noteChange() : undefined
}

/** Removes all strays if local storage is in an older state than `taken`, as it can be after a crash. */
export const forgetOldStrays = (taken?: string) => {
  if (!taken || !isLocalOlder(CHANGED_KEY, Number(taken))) return
  for (const key of strayKeys()) removeLocal(key)
  writeLocal(CHANGED_KEY, taken)
}
