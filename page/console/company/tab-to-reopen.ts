import { tabValue } from '../../kernel/local-storage'

/** The tab of the console that a reload opens again. */
export const tabToReopen = tabValue('vx_resume_admin')
