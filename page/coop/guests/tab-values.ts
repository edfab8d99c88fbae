import { tabValue } from '../../kernel/local-storage'

/** The code of the room that the guest is in, or couldn't enter yet. A reload joins it. */
export const roomToJoin = tabValue('vx_guest_join')

/** The code of the room whose link this tab was opened with, while it asks who its guest is. A reload asks again. */
export const linkInQuestion = tabValue('vx_guest_link')

/** The code of the room in which this tab has a place. A reload keeps it, even if somebody else fills the room meanwhile. */
export const placeInRoom = tabValue('vx_room_place')

/** The room for watching coding agents that this window was in before a reload: the participant's id, a space, and its code. */
export const agentRoom = tabValue('vx_resume_sala')

/** For the host of that room, to go on after a reload: its code and how much of each agent's session was sent, as JSON. */
export const sharingProgress = tabValue('vx_resume_agente')

/** "1" once the guest has closed the reminder that their access is temporary. */
export const bannerOff = tabValue('vx_guest_banner_off')
