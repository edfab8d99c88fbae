import { readLocal, writeLocal } from '../kernel/local-storage'
import { redraw } from '../kernel/markup'

const EFFORT_KEY = 'vx_effort_web'
export const EFFORTS = ['low', 'medium', 'high'] as const
export type Effort = (typeof EFFORTS)[number]

/** How much models reason, for all threads of this device. Read again for each request. */
export const effortWebSalvo = (): Effort => EFFORTS.find(one => one === readLocal(EFFORT_KEY)) ?? 'high'

export const onEffortChange = (effort: Effort) => {
  // If the device can't store the value, the old one stays, and the select shows that.
  writeLocal(EFFORT_KEY, effort)
  redraw()
}
