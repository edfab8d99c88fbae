const KEY = 'vx_resume_code'

/** Where the person was when the page was left. */
export interface Left {
  /** The coding screen showed. */
  shown: boolean
  pasta: string
}

/** Reads it once: nobody else finds it. */
export const takeLeft = (): Left | null => {
  try {
    const kept = sessionStorage.getItem(KEY)
    sessionStorage.removeItem(KEY)
    return JSON.parse(kept ?? 'null')
  } catch {
    return null
  }
}

export const keepLeft = (left: Left) => {
  try {
    sessionStorage.setItem(KEY, JSON.stringify(left))
  } catch {
    // Where storage is blocked, a reload begins without it.
  }
}
