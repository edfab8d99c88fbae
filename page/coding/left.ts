import type { Prompt } from './project'

const KEY = 'vx_resume_code'

/** What only the page knew when it was left. */
export interface Left {
  /** The coding screen showed. */
  shown: boolean
  pasta: string
  /** By the folder of each open project: what was typed there. */
  typed: Record<string, { texto: string; fila: Prompt[] }>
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
