import { isRoomCode, roomCodeIn } from '../../../common/rooms'
import { edition } from '../../account/settings'
import { now } from '../../kernel/clock'
import { showAlert } from '../../kernel/dialog'
import { i18nLocale, t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { coopSafeUrl } from '../../kernel/person'
import { state } from '../../kernel/state'
import { coopToast } from '../../kernel/toast'
import { archiveThread } from '../../threads/actions'
import { listedThreads } from '../../threads/cards'
import { applyThreadKind } from '../../threads/kind'
import { loadThread } from '../../threads/load'
import type { ChatMessage } from '../../threads/message'
import { continueThread, makeThread } from '../../threads/open'
import { addThread, saveThread, storeThread } from '../../threads/store'
import { activeThread, dateText, getThreadKind, isVault, type Thread } from '../../threads/thread'
import { placeInRoom } from '../guests/tab-values'
import { checkAdmission, hasOtherHost, isGuest, writeMeta } from './before-entering'
import { isUnshared } from './message-rooms'
import { noteChanged } from './outgoing'
import { addSelf, coopGenRoomId, findRoom, leaveRoom, type Room } from './room'
import {
  COOP_COLORS,
  coopEffectiveKind,
  coopIsHost,
  coopRealtimeAvailable,
  coopSelfIdProvavel,
  coopThreadPodeSerCompartilhada,
  isOnThread,
  isRoomHost,
  ownName,
  type Participant,
  type RoomMeta,
  roomParts,
  type Session,
  sessionParts,
} from './session'
import { askWhatToShare, isAllShared, shareWithRoom } from './share-with-room'

/** A new session. This person counts as its host until the room names another one. */
const newSession = (thread: Thread | null, self?: Partial<Participant>): Session => {
  const selfId = coopSelfIdProvavel() ?? 'self'
  const avatar = coopSafeUrl(state.currentUser?.avatar)
  const basics = { id: selfId, name: ownName(), color: COOP_COLORS[0], avatar, online: true, localMode: false }
  let end = () => {}
  const untilEnded = new Promise<void>(done => (end = done))
  return {
    thread,
    selfId,
    room: null,
    untilEnded,
    end,
    simulated: false,
    meta: { host: selfId },
    participants: [{ ...basics, guest: !!state.currentUser?.guest, ...self }],
    turnHolder: null,
    chatLog: [],
    typing: {},
  }
}

/** Ends this window's session, without a notice. The room goes on for the others, unless `removesRoom` is set. */
const leaveSession = (removesRoom = false) => {
  const { room, isOver, end } = state.coopSession ?? {}
  state.coopSession = null
  end?.()
  if (room) void leaveRoom(room, isOver ? 'gone' : removesRoom ? 'remove' : 'leave')
  redraw()
}

/**
 * Makes this the window's session and runs `enter`, which enters a room. Resolves to its result, or to undefined if the session
 * is left meanwhile. A session that ends up without a room is ended.
 */
const beginSession = async <Result>(session: Session, enter: () => Promise<Result>) => {
  leaveSession()
  state.coopSession = session
  const { thread } = session
  // A thread that people work on doesn't belong in the archive.
  if (thread?.archived) void archiveThread(thread.id, false)
  try {
    return await Promise.race([enter(), session.untilEnded])
  } finally {
    if (state.coopSession === session && !session.room) leaveSession()
  }
}

/** Awaits one step of entering a room. Throws if the session was left meanwhile, so that no further step runs. */
const unlessLeft = async <Result>(session: Session, step: Promise<Result>) => {
  const result = await step
  if (state.coopSession !== session) throw new Error('The session was left.')
  return result
}

/** Tells the room that this guest is a member by now. Not a removed room: the write would create a participant without a name. */
export const publishMembership = () => {
  const { room, selfId, isOver } = state.coopSession ?? {}
  if (room && !isOver) room.write({ [`participants/${selfId}/guest`]: false }).catch(() => {}) // The room was removed.
}

/** Adds this person to the room, and starts everything that runs while the window is in it. */
const enterRoom = async (session: Session, room: Room) => {
  const [self] = session.participants
  self.guest = await unlessLeft(session, isGuest(room))
  const { name, color, avatar, guest } = self
  const isHost = isRoomHost(session, self)
  await addSelf(room, { name: name.slice(0, 120), color, avatar, isHost, localMode: false, ...(guest && { guest }) })
  if (state.coopSession !== session) return void leaveRoom(room)
  session.room = room
  placeInRoom.set(room.code)
  room.onEnd.push(() => placeInRoom.set(''))
  for (const part of roomParts.rows) part.begin(session, room)
  if (isOnThread(session)) for (const part of sessionParts.rows) part.begin(session, room)
  redraw()
  return room
}

/** Set while this window is entering a room: for which thread, and a promise that settles when that is over. */
let currentEntry: { leadsTo(thread: Thread): boolean; end: Promise<unknown> } | undefined

const trackEntry = <End>(leadsTo: (thread: Thread) => boolean, end: Promise<End>) => {
  const entry = { leadsTo, end }
  currentEntry = entry
  return end.finally(() => {
    if (currentEntry === entry) currentEntry = undefined
  })
}

/** While this window is entering a thread's room: a promise that settles when that is over. */
export const pendingEntry = (thread: Thread) => (currentEntry?.leadsTo(thread) ? currentEntry.end : undefined)

/** Resolves once this window has no session, and isn't entering a room. */
export const untilNoSession = async () => {
  while (currentEntry || state.coopSession) await (currentEntry?.end ?? state.coopSession!.untilEnded)
}

const reasonOf = (error: unknown) => (error as Error).message || t('desconhecido')

/** Begins a session that opens a room. If that fails, a notice says why. */
const beginAsHost = <Result>(session: Session, enter: () => Promise<Result>) =>
  beginSession(session, enter).catch(error =>
    coopToast(t('Não consegui criar a sala CO-OP: {erro}', { erro: reasonOf(error) })),
  )

/** Opens and enters a thread's room, under `code` or a new one. If somebody else leads it by now, returns it without entering. */
const openRoom = async (session: Session, thread: Thread, allowed: ChatMessage[], code?: string): Promise<Room> => {
  const room = await unlessLeft(session, findRoom(code ?? coopGenRoomId(), session.selfId))
  if (code && (await unlessLeft(session, hasOtherHost(room)))) return room
  // A model may have renamed the thread after messages that aren't for the room.
  const knownTitle = isAllShared(thread, allowed)
    ? thread.title
    : await unlessLeft(session, room.read('meta/threadTitle'))
  const title = knownTitle || thread.givenTitle || t('Sessão')
  const isOurs = await unlessLeft(session, writeMeta(session, room, title, !!code))
  if (!isOurs) return openRoom(session, thread, allowed)
  const newlyShared = shareWithRoom(thread, room.code, allowed)
  thread.coopRoom = room.code
  // A copy of somebody else's thread that gets a room of its own is this person's thread from then on.
  delete thread.coopGuest
  delete thread.coopBannerHidden
  void saveThread(thread)
  await unlessLeft(session, enterRoom(session, room))
  // A room that still existed may have older versions of these messages.
  for (const message of newlyShared) noteChanged(message)
  return room
}

const open = async (thread: Thread, allowed: ChatMessage[], code?: string) => {
  // By sharing a thread, the person chooses that it isn't a Vault thread.
  thread.kind ??= 'sync'
  const session = newSession(thread)
  session.hasOpenedRoom = true
  if (!coopRealtimeAvailable()) {
    session.simulated = true
    // Without a room to enter, the session lasts until the person leaves it.
    void beginSession(session, () => session.untilEnded)
    return coopToast(t('Sessão CO-OP iniciada (modo local). Configure o Firebase para tempo real.'))
  }
  const room = await beginAsHost(session, () => openRoom(session, thread, allowed, code))
  if (!room) return
  // Somebody else leads the room: this person joins like anybody else, and may be refused.
  if (!session.room) await join(room.code, () => shareWithRoom(thread, room.code, allowed))
  else if (room.code === code) coopToast(t('Sessão reaberta. Código: {codigo}', { codigo: code }))
  else coopToast(t('Sessão CO-OP criada. Código da sala: {codigo}', { codigo: room.code }))
}

/** Starts a session on the open thread as its host. `code` reopens the room that the thread had. */
export const coopStartSession = async (code?: string): Promise<unknown> => {
  const thread = activeThread()
  if (!thread) return showAlert(t('Abra uma thread antes de compartilhar.'))
  if (!coopThreadPodeSerCompartilhada(thread)) {
    return showAlert(
      t('Threads em Modo Cofre não podem entrar em sessões CO-OP:\n') + t('o conteúdo delas nunca sai deste aparelho.'),
    )
  }
  const allowed = await askWhatToShare(thread)
  if (!allowed || !state.threads.includes(thread)) return
  await trackEntry(one => one === thread, open(thread, allowed, code))
}

/** Opens a room in which colleagues watch the coding agent of this window. */
export const coopStartCodeSession = async (title: string) => {
  const session = newSession(null)
  const room = await beginAsHost(session, async () => {
    const found = await unlessLeft(session, findRoom(coopGenRoomId(), session.selfId))
    await unlessLeft(session, writeMeta(session, found, title))
    return enterRoom(session, found)
  })
  if (room) coopToast(t('Sala CO-OP de código criada. Código: {codigo}', { codigo: room.code }))
}

/** Reopens the room of the open thread, or joins it again if it is somebody else's. */
export const coopReopenSession = async () => {
  const thread = activeThread()
  if (!thread?.coopRoom) return coopToast(t('Esta thread não tem uma sala para reabrir.'))
  return thread.coopGuest ? coopJoinSession(thread.coopRoom) : coopStartSession(thread.coopRoom)
}

/** This device's thread for a room, except for an own one that was moved to the Vault since. */
const threadOfRoom = async (code: string) => {
  for (const { id } of listedThreads().filter(({ coopRoom }) => coopRoom === code)) {
    const thread = await loadThread(id)
    if (thread && (thread.coopGuest || coopThreadPodeSerCompartilhada(thread))) return thread
  }
  return undefined
}

/** The first message for people who join a coding agent's room in a browser, which can't show the agent. */
const codeRoomGreeting = (sala: string) =>
  t(
    'Esta é uma sessão de código: o que o agente faz só aparece no aplicativo para computador. Lá, entre com o código {sala}.\n\nQuem está na tela de código não vê o que se escreve aqui.',
    { sala },
  )

/** Whether a room is only for watching coding agents. The room of a thread may show them too, but has a `threadKind`. */
const isForCode = ({ code, threadKind }: RoomMeta) => code === true && !threadKind

const newCopy = (code: string, meta: RoomMeta) => {
  const thread = makeThread({
    messages: isForCode(meta) ? [{ mid: 'greeting', role: 'ai', greeting: true, content: codeRoomGreeting(code) }] : [],
    title: meta.threadTitle || `${t('Sessão CO-OP')} ${code}`,
    // The title comes from the host, not from this person.
    givenTitle: undefined,
    desc: t('Sessão colaborativa (convidado)'),
    tags: ['co-op'],
    kind: 'sync',
    coopGuest: true,
    coopRoom: code,
  })
  addThread(thread)
  void storeThread(thread)
  return thread
}

/** Whether this window shows the coding agents of a room that is only for them. A browser can't, and joins for the chat alone. */
const canWatchAgents = (meta: RoomMeta) => isForCode(meta) && edition.isDesktop

/** Joins a room, with a copy of its thread if it has one. Resolves to whether that worked. */
export const coopJoinSession = (code: string) => trackEntry(({ coopRoom }) => coopRoom === code, join(code))

/** The notice for somebody who has joined a room. */
const welcome = (sala: string, meta: RoomMeta) => {
  if (canWatchAgents(meta)) return t('Você entrou na sessão de código {sala}', { sala })
  const enteredRoom = t('Você entrou na sala {sala}.', { sala })
  return isForCode(meta)
    ? `${enteredRoom} ${t('O módulo de código está disponível no aplicativo para computador.')}`
    : enteredRoom
}

/** What the person is looking at and writing. */
export const whereabouts = () => JSON.stringify([state.view, state.activeThreadId, state.promptText])

/** Says that this person has joined, and leads to the room's thread if another one is open. */
const tellJoined = (thread: Thread | null, text: string) => {
  if (!thread || thread === activeThread()) return coopToast(text)
  coopToast(`${text} ${t('Clique aqui para abrir.')}`, () => continueThread(thread.id))
}

/** Joins a room. `onAdmitted` runs once the room has accepted this person, before the session begins. */
const join = async (code: string, onAdmitted?: () => unknown): Promise<boolean> => {
  const user = state.currentUser
  const askedFrom = whereabouts()
  try {
    const room = await findRoom(code, coopSelfIdProvavel() ?? '')
    const admission = await checkAdmission(room)
    if (!admission) return false
    const { meta, name, color } = admission
    const isForAgents = canWatchAgents(meta)
    const ownThread = isForAgents ? null : await threadOfRoom(code)
    if (state.currentUser !== user) return false
    onAdmitted?.()
    const thread = isForAgents ? null : (ownThread ?? newCopy(code, meta))
    const session = newSession(thread, { name, color })
    session.meta = meta
    // Whoever has gone on with something else stays there: the room would read what they are writing. This is checked before the
    // last session ends, since that may change the screen.
    const isWaiting = whereabouts() === askedFrom
    const enteredRoom = await beginSession(session, () => {
      if (isWaiting && thread) continueThread(thread.id)
      if (isWaiting) session.enteredFrom = whereabouts()
      return enterRoom(session, room)
    })
    if (enteredRoom) tellJoined(thread, welcome(code, meta))
    return !!enteredRoom
  } catch (error) {
    if (state.currentUser === user) coopToast(t('Erro ao conectar à sala: ') + reasonOf(error))
    return false
  }
}

/** Joins a room by its code or link, as people type or paste it. */
export const coopJoinRoomSmart = async (typed: string): Promise<boolean> => {
  const code = roomCodeIn(typed)
  if (!code) return false
  if (!isRoomCode(code)) {
    coopToast(t('Sala não encontrada: ') + code.slice(0, 20))
    return false
  }
  // Already in this room.
  const { coopSession: session } = state
  if (session?.room?.code === code && !session.isOver) {
    if (session.thread) continueThread(session.thread.id)
    return true
  }
  return coopJoinSession(code)
}

/** The kind of a joiner's copy. A private one to which this person has added something stays private, whoever joins. */
const guestKind = (thread: Thread) => {
  const { attachments, messages } = thread
  const hasOwn = attachments.length > 0 || messages.some(message => isUnshared(thread, message))
  return isVault(thread) && hasOwn ? 'cofre' : coopEffectiveKind()
}

/** Updates the kind of a joiner's copy after people have joined or left. */
export const coopApplyGuestKind = () => {
  const thread = state.coopSession?.thread
  if (!thread?.coopGuest) return
  const kind = guestKind(thread)
  if (getThreadKind(thread) === kind) return
  thread.kind = kind
  void saveThread(thread)
  if (thread === activeThread()) applyThreadKind()
}

/** Leaves the session, and keeps the conversation as a thread. Resolves once that is stored. */
export const keepAndLeave = async (removesRoom = false) => {
  const thread = state.coopSession?.thread
  if (!thread) return leaveSession(removesRoom)
  thread.updatedAt = dateText()
  if (thread.coopGuest) {
    thread.kind = guestKind(thread)
    if (thread.title.startsWith(t('Sessão CO-OP'))) {
      thread.title = `${t('Sessão compartilhada')} — ${new Date(now()).toLocaleDateString(i18nLocale())}`
    }
    if (!thread.tags.includes('compartilhada')) thread.tags.push('compartilhada')
  }
  leaveSession(removesRoom)
  await saveThread(thread)
}

/** Ends this window's session. If this person is the host, that removes the room for everybody. */
export const coopEndSession = () => {
  const { coopSession: session } = state
  if (!session) return
  void keepAndLeave(coopIsHost())
  const { thread } = session
  if (!thread) return coopToast(t('Sessão CO-OP de código encerrada.'))
  if (thread === activeThread()) applyThreadKind()
  // The session may have ended because its thread was deleted.
  if (state.threads.includes(thread)) coopToast(t('Sessão encerrada. A conversa foi salva nas suas threads.'))
}
