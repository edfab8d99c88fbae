import { parseJson } from '../../common/json'
import { tabValue } from '../kernel/local-storage'

/** What was open when the page was closed or reloaded. */
export interface ResumePoint {
  /** Whether that was the coding screen. */
  shown: boolean
  pasta: string
}

const resumePoint = tabValue('vx_resume_code')

/** What was open before the reload; undefined if nothing was noted. */
export const readResumePoint = () => parseJson<ResumePoint>(resumePoint.get())

/** Call it once the page is back, so that the next person to sign in doesn't get there. */
export const forgetResumePoint = () => resumePoint.set('')

/** Notes what is open. If the page is left again before it was back, the earlier note stays. */
export const saveResumePoint = (now: ResumePoint) => {
  if (!readResumePoint()) resumePoint.set(JSON.stringify(now))
}
