import { inTab } from '../../kernel/kept'

/** The tab of the console that a reload opens again. */
export const resume = inTab('vx_resume_admin')
