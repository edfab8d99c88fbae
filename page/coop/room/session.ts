import { firebaseReady } from '../../account/hosted'
import { edition } from '../../account/settings'
import { t } from '../../kernel/language'
import { accountState, state } from '../../kernel/state'
import { newTable, type Row } from '../../kernel/table'
import { activeThread, isVault, type Thread, type ThreadKind } from '../../threads/thread'
import type { Room } from './room'

/** Somebody in a room, as the room tells. Every text of it was written by their device. */
export interface Participant {
  /** "u_" and the account's id; "sim_" and a number for somebody made up. */
  id: string
  name: string
  color: string
  avatar: string | null
  online: boolean
  /** Their own model server answers. */
  localMode: boolean
  /** A temporary account. */
  guest: boolean
}

/** What a room says about itself. */
export interface RoomMeta {
  /** Who leads it; what the participants say of that only mirrors this. */
  host?: string
  /** Whom the host has asked to lead it from now on. */
  next?: string
  hostLang?: string
  threadKind?: ThreadKind
  threadTitle?: string
  /** Colleagues watch a coding agent in it. */
  code?: true
}

/** What people say beside the conversation. `system` lines exist on this page only. */
export interface ChatLine {
  by?: string
  byName?: string
  color?: string
  text: string
  ts: number
  system?: boolean
}

/** This window's one session in a room. */
export interface Session {
  /** On which several people work; null where colleagues watch a coding agent. */
  thread: Thread | null
  selfId: string
  /** Null in a simulated session, and until the room has answered. */
  room: Room | null
  /** Comes with its end in this window. */
  over: Promise<void>
  end(): void
  /** Whether the room has what was said before. Until then, it doesn't get what is said now. */
  isBrought?: boolean
  /** Without a live database a session runs on this page alone, with people that are made up. */
  simulated: boolean
  meta: RoomMeta
  participants: Participant[]
  turnHolder: string | null
  chatLog: ChatLine[]
  /** What others are typing, by participant. */
  typing: Record<string, { name?: string; color?: string; text?: string; ts?: number }>
  /** This window has opened the room on its own thread, and brings all of it that belongs there, whoever said it. */
  opens?: true
  /** The language that this window has given the room as its host. */
  lang?: string
  /** The room has told who is in it. */
  isPeopled?: true
  /** The host has removed the room. A temporary guest still reads here, everybody else has left it. */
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

/** In the order in which people join, the host first. */
export const COOP_COLORS = ['#7c6ff7', '#e8745c', '#3a9b8e', '#c79a3a', '#4a7ab0', '#d6688a']

type Part<Of> = Row & { begin(session: Of, room: Room): void }

/**
 * What follows a room while this window is in it. Each part listens to its own branch of the room, and pushes what stops
 * it to `room.onEnd`.
 */
export const roomParts = newTable<Part<Session>>()

/** The same, only for the room of a thread; they begin after the others. */
export const sessionParts = newTable<Part<CoopSession>>()

/** Whether rooms are real here. */
export const coopRealtimeAvailable = firebaseReady

export const isOnThread = (session: Session | null): session is CoopSession => !!session?.thread

/** Whether the session runs on this thread, whatever is open. */
export const coopIsActive = (thread: Thread | null | undefined = activeThread()) =>
  !!thread && state.coopSession?.thread === thread

/** The session, where it runs on the open thread. */
export const openSession = () => (coopIsActive() ? (state.coopSession as CoopSession) : undefined)

export const coopParticipant = (id?: string | null) =>
  state.coopSession?.participants.find(participant => participant.id === id)

/** Who asks the model now. Whoever has gone holds up nobody. */
export const turnHolder = () => {
  const holder = coopParticipant(state.coopSession?.turnHolder)
  return holder?.online ? holder : null
}

/** Whether somebody else does. */
export const isHeldUp = () => ![undefined, state.coopSession?.selfId].includes(turnHolder()?.id)

/** Those who are there. Only they take up a place. */
export const peopleThere = ({ participants }: Session) => participants.filter(({ online }) => online)

export const coopSelf = () => coopParticipant(state.coopSession?.selfId)

/** The own participant id, also outside of a session. */
export const coopSelfIdProvavel = () =>
  state.coopSession?.selfId ?? (state.currentUser ? `u_${state.currentUser.userId}` : null)

export const isLeader = ({ meta }: Session, { id }: Pick<Participant, 'id'>) => meta.host === id

export const coopIsHost = ({ coopSession: session } = state) => !!session && isLeader(session, { id: session.selfId })

/** Nothing of a Vault thread leaves this device, so it can't be shared. */
export const coopThreadPodeSerCompartilhada = (thread?: Thread | null) => !isVault(thread)

/** A joiner's copy is only private while everybody in the room has a model server of their own. */
export const coopEffectiveKind = (): ThreadKind => {
  const people = state.coopSession?.participants ?? []
  return people.length >= 2 && people.every(({ localMode }) => localMode) ? 'cofre' : 'sync'
}

/** The address that brings somebody into a room. */
export const coopInviteLink = (code = state.coopSession?.room?.code ?? '') =>
  `${edition.web}/?coop=${encodeURIComponent(code)}`

export const ownName = (without = t('Você')) => state.currentUser?.name || state.currentUser?.email || without
