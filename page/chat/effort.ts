import { keep, kept } from '../kernel/kept'

const EFFORT_KEY = 'vx_effort_web'
export const EFFORTS = ['low', 'medium', 'high'] as const
export type Effort = (typeof EFFORTS)[number]

/** How deeply models think, for all threads of this device. Read afresh at each request. */
export const effortWebSalvo = (): Effort => EFFORTS.find(one => one === kept(EFFORT_KEY)) ?? 'high'

/** Without storage it stays as it was, and the select shows that. */
export const onEffortChange = (effort: Effort) => keep(EFFORT_KEY, effort)
