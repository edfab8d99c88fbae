import * as v from 'valibot'
import { exactText } from './field'
import { isRoomCode } from './rooms'
import { route } from './route'

const Code = v.pipe(v.string(), v.check(isRoomCode))

/** Whether a room takes guests now. It needs no account. */
export const checkRoom = route('/coop/room-check', { code: Code }).answers<{
  hostOnline: boolean
  /** Nobody else has a place there now. */
  isFull?: true
  title?: string
}>()

/**
 * Lets an account without an invitation ask the models in this room, as the guest of whoever leads it. The answer names the
 * participant whose guest it is: while that one is there, it may ask. A member is nobody's.
 */
export const enterAsGuest = route('/coop/guest-enter', { code: Code }).answers<{ host?: string }>()

/** Makes a guest who has an e-mail and a password by now a member. Before they have, `asks` tells whether they may. */
export const becomeMember = route('/coop/guest-upgrade', { asks: v.optional(v.boolean()) }).answers()

/** The people of the caller's organisation, without the caller. */
export const listColleagues = route('/coop/company-members').answers<{
  /** Null for who belongs to none. */
  empresa: string | null
  membros: Colleague[]
}>()

export interface Colleague {
  uid: string
  nome: string
  email?: string
}

/** Asks a colleague into a room that the caller is in. */
export const inviteColleague = route('/coop/invite', {
  roomId: Code,
  uid: v.pipe(v.string(), v.regex(/^[\w-]{1,128}$/)),
}).answers<{ ok: true }>()

/** What a colleague's account holds of it, by the room's code. */
export interface Invitation {
  /** Who invites. */
  deNome?: string
  /** The thread's title. */
  titulo?: string
  /** Only for a room about code. */
  code?: true
}

/** The team chats that take an invitation into one of their channels. */
export const TEAM_CHATS = ['slack', 'teams', 'googlechat'] as const
export type TeamChat = (typeof TEAM_CHATS)[number]

/** For which chats this person's channel is known. Its address never comes back. */
export const chatShareStatus = route('/chat-share/status').answers<{ apps: Record<TeamChat, boolean> }>()

/** Keeps the incoming webhook of a channel; an empty one removes what was kept. */
export const saveWebhook = route('/chat-share/save', {
  plataforma: v.picklist(TEAM_CHATS),
  webhook: v.pipe(v.string(), v.trim(), v.maxLength(2000)),
}).answers()

export const sendToChat = route('/chat-share/send', {
  plataforma: v.picklist(TEAM_CHATS),
  titulo: exactText(200),
  texto: exactText(2000),
}).answers()
