import * as v from 'valibot'
import { exactText } from './field'
import { isRoomCode } from './rooms'
import { route } from './route'

const Code = v.pipe(v.string(), v.check(isRoomCode))

/** Whether a room takes guests right now. Needs no account. */
export const checkRoom = route('/coop/room-check', { code: Code }).answers<{
  hostOnline: boolean
  isFull?: true
  title?: string
}>()

/**
 * Lets a person without an invitation use the models in a room, at the expense of its host and only while the host is online.
 * `host` is the id, as a participant, of the member whose guest they are, who may no longer be the room's host. It is absent for
 * members, who have models of their own.
 */
export const enterAsGuest = route('/coop/guest-enter', { code: Code }).answers<{ host?: string }>()

/** Makes a guest a member, once they have an e-mail and a password. With `asks` it only checks whether they may become one. */
export const becomeMember = route('/coop/guest-upgrade', { asks: v.optional(v.boolean()) }).answers()

/** The people of the caller's organisation, without the caller. */
export const listColleagues = route('/coop/company-members').answers<{
  /** Null if the caller belongs to no organisation. */
  empresa: string | null
  membros: Colleague[]
}>()

export interface Colleague {
  uid: string
  nome: string
  email?: string
  /** Locked out, and so nobody to invite. */
  disabled?: true
}

/** Invites a colleague into a room that the caller is in. */
export const inviteColleague = route('/coop/invite', {
  roomId: Code,
  uid: v.pipe(v.string(), v.regex(/^[\w-]{1,128}$/)),
}).answers<{ ok: true }>()

/** An invitation, as the invited account stores it under the room's code. */
export interface Invitation {
  /** The name of whoever invites. */
  deNome?: string
  /** The thread's title. */
  titulo?: string
  /** Only for a room about code. */
  code?: true
}

/** The team chats that take an invitation into one of their channels. */
export const TEAM_CHATS = ['slack', 'teams', 'googlechat'] as const
export type TeamChat = (typeof TEAM_CHATS)[number]

/** Which team chats this person has connected. The webhook's address is secret and never returned. */
export const chatShareStatus = route('/chat-share/status').answers<{ apps: Record<TeamChat, boolean> }>()

/** Stores the incoming webhook of a channel. An empty one deletes it. */
export const saveWebhook = route('/chat-share/save', {
  plataforma: v.picklist(TEAM_CHATS),
  webhook: v.pipe(v.string(), v.trim(), v.maxLength(2000)),
}).answers()

export const sendToChat = route('/chat-share/send', {
  plataforma: v.picklist(TEAM_CHATS),
  titulo: exactText(200),
  texto: exactText(2000),
}).answers()
