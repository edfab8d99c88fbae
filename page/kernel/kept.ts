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
