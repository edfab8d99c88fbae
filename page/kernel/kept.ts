/** A small value that this device keeps in its local storage; null where it has none or lets nobody read it. */
export const kept = (key: string): string | null => {
  try {
    return localStorage.getItem(key)
  } catch {
    return null
  }
}

/** Keeps one, and answers whether the device took it: its storage may be full or blocked. */
export const keep = (key: string, value: string): boolean => {
  try {
    localStorage.setItem(key, value)
    return true
  } catch {
    return false
  }
}

export const forget = (key: string) => {
  if (kept(key) !== null) localStorage.removeItem(key)
}

/*
 * Of two copies the newer stands. A browser that was killed finds its local storage as it stood some time before, and a full
 * one takes nothing more: what stands there has its time beside it, and a copy in the database that is younger takes its place.
 */

/** The time for what is written there now: later than the last one, also where the clock was put back. */
export const timeAfter = (key: string) => Math.max(Date.now(), Number(kept(key)) + 1)

/** Whether what stands there is older than a copy of this time. */
export const isOlder = (key: string, time: number) => Number(kept(key)) < time

/** A value that a tab of the browser keeps over a reload; empty where it has none, or storage is blocked. */
export const inTab = (key: string) => ({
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
      // Then it holds until the next reload.
    }
  },
})
