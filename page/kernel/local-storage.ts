/** Reads a value from local storage: null if there is none, or if storage is blocked. */
export const readLocal = (key: string): string | null => {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

/** Writes a value to local storage. Returns false if storage is full or blocked. */
export const writeLocal = (key: string, value: string): boolean => {
  try {
    localStorage.setItem(key, value)
    return true
  } catch {
    return false
  }
}

export const removeLocal = (key: string) => {
  if (readLocal(key) !== null) localStorage.removeItem(key)
}

/*
 * Some values have a copy in the database, and the newer of the two counts: after a crash, browsers may restore an older state of
 * local storage, and a full one takes no changes. So a time is stored beside such a value, under a key of its own.
 */

/** The time to store for a change made now: later than the last one, even if the clock was set back. */
export const nextChangeTime = (key: string) => Math.max(Date.now(), Number(readLocal(key)) + 1)

/** Whether the value in local storage is older than a copy of this time. */
export const isLocalOlder = (key: string, time: number) => Number(readLocal(key)) < time

/** A value in session storage, which a tab keeps over a reload: '' if there is none, or if storage is blocked. */
export const tabValue = (key: string) => ({
  get() {
    try {
      return sessionStorage.getItem(key) ?? ''
    } catch {
      return ''
    }
  },
  set(value: string) {
    try {
      if (value) sessionStorage.setItem(key, value)
      else sessionStorage.removeItem(key)
    } catch {
      // Without storage, the value is lost.
    }
  },
})
