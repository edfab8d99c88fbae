import { inTab } from '../../kernel/kept'

/** The tab that a reload of this browser tab comes back to. */
export const resume = inTab('vx_resume_admin')
