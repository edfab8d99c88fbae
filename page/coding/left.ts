import { parsed } from '../../common/json'
import { inTab } from '../kernel/kept'

/** Where the person was when the page was left. */
export interface Left {
  /** The coding screen showed. */
  shown: boolean
  pasta: string
}

const left = inTab('vx_resume_code')

/** Reads it once: nobody else finds it. */
export const takeLeft = () => {
  const before = parsed<Left>(left.get())
  left.set('')
  return before
}

export const keepLeft = (now: Left) => left.set(JSON.stringify(now))
