import { redraw } from '../kernel/markup'

const EFFORT_KEY = 'vx_effort_web'
export const EFFORTS = ['low', 'medium', 'high'] as const
export type Effort = (typeof EFFORTS)[number]

/** How deeply models think, for all threads of this device. Read afresh at each request. */
export const effortWebSalvo = (): Effort => {
  try {
    const stored = localStorage.getItem(EFFORT_KEY)
    return EFFORTS.find(one => one === stored) ?? 'high'
  } catch {
    return 'high'
  }
}

export const onEffortChange = (effort: Effort) => {
  try {
    localStorage.setItem(EFFORT_KEY, effort)
  } catch {
    // Without storage it stays as it was, and the select shows that.
  }
  redraw()
}
