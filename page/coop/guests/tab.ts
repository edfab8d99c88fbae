import { inTab } from '../../kernel/kept'

/** The code of the room that the guest is in, to which a reload comes back. */
export const roomToJoin = inTab('vx_guest_join')

/** Who was in which room for a coding agent when the page was left: their id and its code. */
export const agentRoom = inTab('vx_resume_sala')

/** For its host, who comes back to it: that room's code, and what it has heard of each session, as JSON. */
export const agentsShown = inTab('vx_resume_agente')

/** "1" once the guest has put the reminder of their temporary access away. */
export const bannerOff = inTab('vx_guest_banner_off')
