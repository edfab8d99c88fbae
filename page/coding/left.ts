import { parsed } from '../../common/json'
import { inTab } from '../kernel/kept'

/** Where the person was when the page was left. */
export interface Left {
  /** The coding screen showed. */
  shown: boolean
  pasta: string
}

const left = inTab('vx_resume_code')

/** It stands there until the page shows it again. */
export const readLeft = () => parsed<Left>(left.get())

/** The page is there again. Nobody else finds it. */
export const forgetLeft = () => left.set('')

/** Whoever leaves a page that was still coming back is where they were before. */
export const keepLeft = (now: Left) => {
  if (!readLeft()) left.set(JSON.stringify(now))
}
