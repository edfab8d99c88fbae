import * as v from 'valibot'
import { isRoomCode } from './rooms'
import { route } from './route'

const Code = v.pipe(v.string(), v.check(isRoomCode))

/** Whether a room takes guests now. It needs no account. */
export const checkRoom = route('/coop/room-check', v.object({ code: Code })).answers<{
  hostOnline: boolean
  title?: string
}>()

/** Lets an account without an invitation ask the models, while the host of this room is there. */
export const enterAsGuest = route('/coop/guest-enter', v.object({ code: Code })).answers()

/** Makes a guest who has an e-mail and a password by now a member. */
export const becomeMember = route('/coop/guest-upgrade', v.object({})).answers()
