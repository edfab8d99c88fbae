import { keep, kept } from '../kernel/kept'
import { redraw } from '../kernel/markup'

const EFFORT_KEY = 'vx_effort_web'
export const EFFORTS = ['low', 'medium', 'high'] as const
export type Effort = (typeof EFFORTS)[number]

/** How deeply models think, for all threads of this device. Read afresh at each request. */
export const effortWebSalvo = (): Effort => EFFORTS.find(one => one === kept(EFFORT_KEY)) ?? 'high'

export const onEffortChange = (effort: Effort) => {
  // Without storage it stays as it was, and the select shows that.
  keep(EFFORT_KEY, effort)
  redraw()
}
