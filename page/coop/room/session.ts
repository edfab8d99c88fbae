import { firebaseReady } from '../../account/firebase'
import { edition } from '../../account/settings'
import { t } from '../../kernel/language'
import { accountState, state } from '../../kernel/state'
import { newTable, type Row } from '../../kernel/table'
import { activeThread, isVault, type Thread, type ThreadKind } from '../../threads/thread'
import type { Room } from './room'

/** Somebody in a room. All texts come from that person's device, so they can't be trusted. */
export interface Participant {
  /** "u_" and the account's id, or "sim_" and a number for a simulated participant. */
  id: string
  name: string
  color: string
  avatar: string | null
  online: boolean
  /** Whether this person has a model server of their own that answers. */
  localMode: boolean
  /** A temporary account, or one without an accepted invitation. */
  guest: boolean
}

/** The `meta` branch of a room. */
export interface RoomMeta {
  /** The participant who leads the room. `isHost` in the list of participants only mirrors it. */
  host?: string
  /** The participant whom the host has asked to take over as host. */
  next?: string
  hostLang?: string
  threadKind?: ThreadKind
  threadTitle?: string
  /** Set while the room shows coding agents. */
  code?: true
}

/** A line of the participants' own chat, beside the conversation. `system` lines exist on this page only. */
export interface ChatLine {
  by?: string
  byName?: string
  color?: string
  /** Its key in the room. */
  key?: string
  text: string
  ts: number
  system?: boolean
}

/** This window's session in a room. A window has one at a time. */
export interface Session {
  /** The thread that people work on together; null in a room that is only for watching coding agents. */
  thread: Thread | null
  selfId: string
  /** Null in a simulated session, and until the room has answered. */
  room: Room | null
  /** Resolves when the session ends in this window. */
  untilEnded: Promise<void>
  /** Only resolves `untilEnded`. `coopEndSession` ends a session. */
  end(): void
  /** Whether the earlier messages were sent to the room. New ones wait for that. */
  isSynced?: boolean
  /** True without a live database: the session runs on this page alone, with made-up people. */
  simulated: boolean
  meta: RoomMeta
  participants: Participant[]
  turnHolder: string | null
  chatLog: ChatLine[]
  /** What this person has written for `chatLog` and not sent. It stays while the chat box is closed. */
  unsentLine?: string
  /** What others are typing, by participant. */
  typing: Record<string, { name?: string; color?: string; text?: string; ts?: number }>
  /** The `whereabouts` of this person when they began to enter, unless they had gone on with something else by then. */
  enteredFrom?: string
  /** Set if this window opened the room. It then sends everything that belongs there, not only this person's messages. */
  hasOpenedRoom?: true
  /** The language that this window, as the host's, has set for the room. */
  lang?: string
  /** Set once the list of participants has arrived. */
  hasParticipantList?: true
  /** Set once the host has removed the room, or this person from it. Guests can go on reading, others have left. */
  isOver?: boolean
}

export interface CoopSession extends Session {
  thread: Thread
}

declare module '../../kernel/state' {
  interface State {
    coopSession: Session | null
  }
}
accountState(() => ({ coopSession: null }))

/** The participants' colours, in the order in which people join. The host gets the first one. */
export const COOP_COLORS = ['#7c6ff7', '#e8745c', '#3a9b8e', '#c79a3a', '#4a7ab0', '#d6688a']

type Part<Of> = Row & { begin(session: Of, room: Room): void }

/** What runs while this window is in a room. Each part follows its own branch, and pushes its clean-up to `room.onEnd`. */
export const roomParts = newTable<Part<Session>>()

/** Like `roomParts`, but only for the rooms of threads. They begin after those. */
export const sessionParts = newTable<Part<CoopSession>>()

/** Whether there is a live database. Without one, sessions are simulated. */
export const coopRealtimeAvailable = firebaseReady

export const isOnThread = (session: Session | null): session is CoopSession => !!session?.thread

/** Whether this window's session is on a thread, by default on the open one. */
export const coopIsActive = (thread: Thread | null | undefined = activeThread()) =>
  !!thread && state.coopSession?.thread === thread

/** This window's session, if it is on the open thread. */
export const openThreadSession = () => (coopIsActive() ? (state.coopSession as CoopSession) : undefined)

export const coopParticipant = (id?: string | null) =>
  state.coopSession?.participants.find(participant => participant.id === id)

/** The participant whose turn it is to ask the model. One who has gone offline doesn't hold up the others. */
export const turnHolder = () => {
  const holder = coopParticipant(state.coopSession?.turnHolder)
  return holder?.online ? holder : null
}

/** Whether another participant has the turn. */
export const isTurnTaken = () => ![undefined, state.coopSession?.selfId].includes(turnHolder()?.id)

/** The participants who are online. Only they count towards `MAX_PARTICIPANTS`. */
export const onlinePeople = ({ participants }: Session) => participants.filter(({ online }) => online)

export const coopSelf = () => coopParticipant(state.coopSession?.selfId)

/** This person's participant id, also outside of a session. */
export const coopSelfIdProvavel = () =>
  state.coopSession?.selfId ?? (state.currentUser ? `u_${state.currentUser.userId}` : null)

export const isRoomHost = ({ meta }: Session, { id }: Pick<Participant, 'id'>) => meta.host === id

export const coopIsHost = ({ coopSession: session } = state) => !!session && isRoomHost(session, { id: session.selfId })

/** Nothing of a Vault thread leaves this device, so it can't be shared. */
export const coopThreadPodeSerCompartilhada = (thread?: Thread | null) => !isVault(thread)

/** The kind of a joiner's copy: private only while everybody in the room has a model server of their own. */
export const coopEffectiveKind = (): ThreadKind => {
  const people = state.coopSession?.participants ?? []
  return people.length >= 2 && people.every(({ localMode }) => localMode) ? 'cofre' : 'sync'
}

/** The link by which people join a room. */
export const coopInviteLink = (code = state.coopSession?.room?.code ?? '') =>
  `${edition.web}/?coop=${encodeURIComponent(code)}`

export const ownName = (fallback = t('Você')) => state.currentUser?.name || state.currentUser?.email || fallback
