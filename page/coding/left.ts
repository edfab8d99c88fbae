import { parsed } from '../../common/json'
import { inTab } from '../kernel/kept'

/** What was open when the page was closed or reloaded. */
export interface Left {
  /** Whether that was the coding screen. */
  shown: boolean
  pasta: string
}

const left = inTab('vx_resume_code')

/** What was open before the reload; undefined if nothing was noted. */
export const readLeft = () => parsed<Left>(left.get())

/** Call it once the page is back, so that the next person to sign in doesn't get there. */
export const forgetLeft = () => left.set('')

/** Notes what is open. If the page is left again before it was back, the earlier note stays. */
export const keepLeft = (now: Left) => {
  if (!readLeft()) left.set(JSON.stringify(now))
}
