import { hasWorked } from './database'
import { forget, isOlder, keep, kept, timeAfter } from './kept'

/*
 * What the database refused stands in local storage under its own key, as a stray. It is newer than what the database holds,
 * and read in its place, until the database takes it. An empty text is a deletion.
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

/** When something went to local storage last, and in the database up to when that has taken all of it. */
const LAST = 'velmora-strays'
export const TAKEN = `${LAST}-taken`

const tick = () => {
  const time = `${timeAfter(LAST)}`
  localStorage.setItem(LAST, time)
  return time
}

export const setStray = (key: string, value: string) => {
  tick()
  if (value || hasWorked()) localStorage.setItem(key, value)
  else localStorage.removeItem(key)
}

/**
 * Forgets these strays, since the database has taken what is newer. What another window had to put in their place meanwhile
 * stays. With the last one gone it answers the time, which the database has to know.
 */
export const forgetStrays = (keys: string[], strays: (string | undefined)[]) => {
  const old = keys.filter((key, at) => strays[at] !== undefined && strayOf(key) === strays[at])
  for (const key of old) forget(key)
  // Earlier versions don't say when they put something there. What they do from now on is newer.
  return old.length && !strayKeys().length ? tick() : undefined
}

/** Forgets all strays if the database had taken them by this time. */
export const forgetOld = (taken?: string) => {
  if (!taken || !isOlder(LAST, Number(taken))) return
  for (const key of strayKeys()) forget(key)
  keep(LAST, taken)
}
