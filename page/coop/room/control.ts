import { isRoomCode, MOST_PARTICIPANTS, roomCodeIn } from '../../../common/rooms'
import { edition } from '../../account/settings'
import { tell } from '../../kernel/dialog'
import { i18nLocale, t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { coopToast } from '../../kernel/notice'
import { coopSafeUrl } from '../../kernel/person'
import { state } from '../../kernel/state'
import { archiveThread } from '../../threads/actions'
import { listedThreads } from '../../threads/cards'
import { applyThreadKind, needsKind } from '../../threads/kind'
import { bringThread } from '../../threads/load'
import { continueThread, makeThread } from '../../threads/open'
import { addThread, saveThread, storeThread } from '../../threads/store'
import { activeThread, dateText, getThreadKind, isVault, type Thread } from '../../threads/thread'
import { freeColors } from './colors'
import { isOwn } from './marks'
import { noteChanged } from './messages'
import { bringIn, bringsAll } from './opening'
import { coopGenRoomId, findRoom, leaveRoom, type Room, soon, standIn, wasRemoved } from './room'
import {
  COOP_COLORS,
  coopEffectiveKind,
  coopIsHost,
  coopRealtimeAvailable,
  coopSelfIdProvavel,
  coopThreadPodeSerCompartilhada,
  isLeader,
  isOnThread,
  ownName,
  type Participant,
  type RoomMeta,
  roomParts,
  type Session,
  sessionParts,
} from './session'

/** A session that this person leads, until its room says that somebody else does. */
const newSession = (thread: Thread | null, self?: Partial<Participant>): Session => {
  const selfId = coopSelfIdProvavel() ?? 'self'
  const avatar = coopSafeUrl(state.currentUser?.avatar)
  const own = { id: selfId, name: ownName(), color: COOP_COLORS[0], avatar, online: true, localMode: false }
  let end = () => {}
  const over = new Promise<void>(done => (end = done))
  return {
    thread,
    selfId,
    room: null,
    over,
    end,
    simulated: false,
    meta: { host: selfId },
    participants: [{ ...own, guest: !!state.currentUser?.guest, ...self }],
    turnHolder: null,
    chatLog: [],
    typing: {},
  }
}

/** Makes this the window's session. A thread that is worked on doesn't stay in the archive. */
const begin = (session: Session) => {
  state.coopSession = session
  const { thread } = session
  if (thread?.archived) void archiveThread(thread.id, false)
  redraw()
}

/** Whether the rules let this person in as a guest alone: also with an account, until an invitation was accepted. */
const isGuest = async ({ live, at, selfId }: Room) => {
  const role = await soon(live.get(live.child(at().root, `roles/${selfId.replace(/^u_/, '')}`)))
  return !role.exists() || role.val() === 'guest'
}

/** Tells the room that its guest has become a member. One that has gone would seem to have this one person, without a name. */
export const nowMember = () => {
  const { room, selfId, isOver } = state.coopSession ?? {}
  if (room && !isOver) room.write({ [`participants/${selfId}/guest`]: false }).catch(() => {}) // The room has gone.
}

/** Takes the place in the room, and has everything follow it. */
const enter = async (session: Session, room: Room) => {
  const [self] = session.participants
  self.guest = await isGuest(room)
  const { name, color, avatar, guest } = self
  const isHost = isLeader(session, self)
  await standIn(room, { name: name.slice(0, 120), color, avatar, isHost, localMode: false, ...(guest && { guest }) })
  if (state.coopSession !== session) return leaveRoom(room)
  session.room = room
  for (const part of roomParts.rows) part.begin(session, room)
  if (isOnThread(session)) for (const part of sessionParts.rows) part.begin(session, room)
}

const reasonOf = (error: unknown) => (error as Error).message || t('desconhecido')

/** Writes what the room says about itself, under a code that stays with whoever used it first. */
const describe = (session: Session, { live, at, code }: Room, title: string, reopens = false) => {
  const { selfId, thread } = session
  const kind = thread ? thread.kind && { threadKind: thread.kind } : { code: true as const }
  session.meta = { host: selfId, hostLang: state.i18nLang, ...kind }
  const time = live.serverTimestamp()
  const meta = {
    ...session.meta,
    threadTitle: title.slice(0, 200),
    createdAt: time,
    ...(reopens && { reopenedAt: time }),
  }
  const opened = {
    [`founders/${code}`]: selfId.replace(/^u_/, ''),
    [`rooms/${code}/meta`]: meta,
    // Whoever led it meanwhile keeps nobody out of a room of their own.
    [`rooms/${code}/removed/${selfId}`]: null,
  }
  return soon(live.update(at().root, opened))
}

/** Who leads a room and is there. */
const leaderOf = async ({ read }: Room): Promise<string | null> => {
  const host = await read('meta/host')
  return host && (await read(`participants/${host}/online`)) ? host : null
}

/** The room that this window is on its way into, by its code or its thread, and what comes at the end of the way. */
let ahead: { code?: string; thread?: Thread | null; end: Promise<unknown> } | undefined

const go = <End>(way: { code?: string; thread?: Thread | null; end: Promise<End> }) => {
  ahead = way
  return way.end.finally(() => {
    if (ahead === way) ahead = undefined
  })
}

/** The end of the way, where this window is on its way into a thread's room. */
export const onTheWay = (thread: Thread) => {
  const isThere = ahead && (ahead.thread === thread || (thread.coopRoom && thread.coopRoom === ahead.code))
  return isThere ? ahead!.end : undefined
}

/** Comes once this window is in no room, nor on its way into one. */
export const outside = async () => {
  while (ahead || state.coopSession) await (ahead?.end ?? state.coopSession!.over)
}

/** Has a session open its room, new or under its old code, and tells what came of it. */
const lead = (session: Session, open: (room: Room) => Promise<string | undefined>, code = coopGenRoomId()) => {
  const opened = async () => {
    try {
      const told = await open(await findRoom(code, session.selfId))
      if (told && state.coopSession === session) coopToast(told)
    } catch (error) {
      if (state.coopSession !== session) return
      leaveSession()
      coopToast(t('Não consegui criar a sala CO-OP: {erro}', { erro: reasonOf(error) }))
    }
    redraw()
  }
  begin(session)
  return go({ thread: session.thread, end: Promise.race([opened(), session.over]) })
}

/** Starts a session on a thread as its host. With a code, it goes on in the room that the thread had. */
export const coopStartSession = async (code?: string, thread = activeThread()): Promise<unknown> => {
  if (!thread) return tell(t('Abra uma thread antes de compartilhar.'))
  if (!coopThreadPodeSerCompartilhada(thread)) {
    return tell(
      t('Threads em Modo Cofre não podem entrar em sessões CO-OP:\n') + t('o conteúdo delas nunca sai deste aparelho.'),
    )
  }
  const all = await bringsAll(thread)
  if (all !== null && state.threads.includes(thread)) await open(thread, all, code)
}

const open = async (thread: Thread, all: boolean, code?: string): Promise<void> => {
  leaveSession()
  // Whoever shares a thread has chosen that it is no Vault one.
  if (needsKind(thread)) thread.kind = 'sync'
  const session = newSession(thread)
  session.opens = true
  session.simulated = !coopRealtimeAvailable()
  if (session.simulated) {
    begin(session)
    return coopToast(t('Sessão CO-OP iniciada (modo local). Configure o Firebase para tempo real.'))
  }
  const isLeft = () => state.coopSession !== session
  const openRoom = async (room: Room) => {
    const leader = code && (await leaderOf(room))
    if (isLeft()) return
    // Somebody else leads it by now, and may refuse this person.
    if (code && leader && leader !== session.selfId) {
      leaveSession()
      await coopJoinSession(code, () => bringIn(thread, code, all))
      return
    }
    // What a model has called it since may tell of what stays with its person.
    const title = all ? thread.title : await room.read('meta/threadTitle')
    try {
      await describe(session, room, title || thread.givenTitle || t('Sessão'), !!code)
    } catch (error) {
      // The code was somebody else's first: this thread gets one of its own.
      if (isLeft() || !code || !/permission/i.test((error as Error).message)) throw error
      await open(thread, all)
    }
    if (isLeft()) return
    const shown = bringIn(thread, room.code, all)
    thread.coopRoom = room.code
    // A copy of somebody else's thread that has a room of its own now is opened again by whoever opened it here.
    delete thread.coopGuest
    delete thread.coopBannerHidden
    void saveThread(thread)
    await enter(session, room)
    // A room that still stood has other versions of some.
    if (!isLeft()) for (const message of shown) noteChanged(message)
    return code
      ? t('Sessão reaberta. Código: {codigo}', { codigo: room.code })
      : t('Sessão CO-OP criada. Código da sala: {codigo}', { codigo: room.code })
  }
  await lead(session, openRoom, code)
}

/** Opens a room in which colleagues watch the coding agent of this window. */
export const coopStartCodeSession = (title: string) => {
  leaveSession()
  const session = newSession(null)
  return lead(session, async room => {
    await describe(session, room, title)
    await enter(session, room)
    return t('Sala CO-OP de código criada. Código: {codigo}', { codigo: room.code })
  })
}

/** Opens the room of the open thread again. Whoever only joined it joins it again: it is somebody else's. */
export const coopReopenSession = async () => {
  const thread = activeThread()
  if (!thread?.coopRoom) return coopToast(t('Esta thread não tem uma sala para reabrir.'))
  return thread.coopGuest ? coopJoinSession(thread.coopRoom) : coopStartSession(thread.coopRoom)
}

/** The thread of this device that belongs to a room. An own one that its person has made private since doesn't go back. */
const threadOfRoom = async (code: string) => {
  for (const { id } of listedThreads().filter(({ coopRoom }) => coopRoom === code)) {
    const thread = await bringThread(id)
    if (thread && (thread.coopGuest || coopThreadPodeSerCompartilhada(thread))) return thread
  }
  return undefined
}

/** What somebody reads who comes by a browser, where nothing of the agent shows. */
const aboutCode = (sala: string) =>
  t(
    'Esta é uma sessão de código: o que o agente faz só aparece no aplicativo para computador. Lá, entre com o código {sala}.\n\nQuem está na tela de código não vê o que se escreve aqui.',
    { sala },
  )

/** Whether a room is for code alone. That of a thread has its kind, also while its host shows their agents there. */
const isForCode = ({ code, threadKind }: RoomMeta) => code === true && !threadKind

const newCopy = (code: string, meta: RoomMeta) => {
  const thread = makeThread({
    messages: isForCode(meta) ? [{ mid: 'greeting', role: 'ai', greeting: true, content: aboutCode(code) }] : [],
    title: meta.threadTitle || `${t('Sessão CO-OP')} ${code}`,
    // The room's host named it.
    givenTitle: undefined,
    desc: t('Sessão colaborativa (convidado)'),
    tags: ['co-op'],
    kind: 'sync',
    coopGuest: true,
    coopRoom: code,
  })
  addThread(thread)
  return thread
}

const refuse = (text: string) => {
  coopToast(text)
  return null
}

/** This person's name as nobody else has it in a room: people and models know each other by it. */
const freeName = (others: Record<string, Partial<Participant>>) => {
  const own = ownName(t('Convidado')).trim().slice(0, 110)
  const taken = Object.values(others).map(({ name = '' }) => name.trim().toLowerCase())
  let name = own
  for (let n = 2; taken.includes(name.toLowerCase()); n++) name = `${own} (${n})`
  return name
}

/** Looks whether the room takes this person, and tells them if not. */
const placeIn = async (room: Room) => {
  const { code, selfId } = room
  const meta: RoomMeta | null = await room.read('meta')
  const others: Record<string, Partial<Participant>> = { ...(await room.read('participants')) }
  if (!meta?.host) return refuse(t('Sala não encontrada: ') + code)
  if (await wasRemoved(room)) return refuse(t('O anfitrião tirou você desta sala.'))
  delete others[selfId]
  if (state.currentUser?.guest && !others[meta.host]?.online) {
    return refuse(t('O anfitrião não está na sala agora. Convidados só podem entrar enquanto ele estiver online.'))
  }
  const there = Object.values(others).filter(({ online }) => online)
  if (meta.host !== selfId && there.length >= MOST_PARTICIPANTS)
    return refuse(t('A sala está cheia (6 participantes).'))
  return { meta, name: freeName(others), color: freeColors(others)[0] ?? COOP_COLORS[0] }
}

/** Whether somebody watches a coding agent in this room. A browser has no screen for it, and joins to talk. */
const isWatched = (meta: RoomMeta) => isForCode(meta) && edition.isDesktop

/** Joins a room, that of a thread with a copy of it. Answers whether this window is in it. `taken` runs once it takes this person. */
export const coopJoinSession = (code: string, taken?: () => unknown) => go({ code, end: join(code, taken) })

const join = async (code: string, taken?: () => unknown): Promise<boolean> => {
  const user = state.currentUser
  try {
    const room = await findRoom(code, coopSelfIdProvavel() ?? '')
    const place = await placeIn(room)
    const isCode = !!place && isWatched(place.meta)
    const known = place && !isCode && (await threadOfRoom(code))
    if (state.currentUser !== user || !place) return false
    const { meta, name, color } = place
    leaveSession()
    taken?.()
    const thread = isCode ? null : known || newCopy(code, meta)
    const session = newSession(thread, { name, color })
    session.meta = meta
    begin(session)
    if (thread && !known) void storeThread(thread)
    if (thread) continueThread(thread.id)
    try {
      await enter(session, room)
    } catch (error) {
      if (state.coopSession === session) leaveSession()
      throw error
    }
    if (state.coopSession !== session) return false
    const entered = isCode
      ? t('Você entrou na sessão de código {sala}', { sala: code })
      : t('Você entrou na sala {sala}.', { sala: code })
    const elsewhere =
      isForCode(meta) && !isCode && t('O módulo de código está disponível no aplicativo para computador.')
    coopToast(elsewhere ? `${entered} ${elsewhere}` : entered)
    redraw()
    return true
  } catch (error) {
    if (state.currentUser === user) coopToast(t('Erro ao conectar à sala: ') + reasonOf(error))
    redraw()
    return false
  }
}

/** Joins by a code as people type it or an address has it. */
export const coopJoinRoomSmart = async (typed: string): Promise<boolean> => {
  const code = roomCodeIn(typed)
  if (!code) return false
  if (!isRoomCode(code)) {
    coopToast(t('Sala não encontrada: ') + code.slice(0, 20))
    return false
  }
  // Already there.
  const { coopSession: session } = state
  if (session?.room?.code === code && !session.isOver) {
    if (session.thread) continueThread(session.thread.id)
    return true
  }
  return coopJoinSession(code)
}

/** The kind that the people in the room allow. What was added to a private copy stays here, whoever comes or goes. */
const guestKind = (thread: Thread) => {
  const { attachments, messages } = thread
  const hasOwn = attachments.length > 0 || messages.some(message => isOwn(thread, message))
  return isVault(thread) && hasOwn ? 'cofre' : coopEffectiveKind()
}

/** Brings a joiner's copy to its kind. */
export const coopApplyGuestKind = () => {
  const thread = state.coopSession?.thread
  if (!thread?.coopGuest) return
  const kind = guestKind(thread)
  if (getThreadKind(thread) === kind) return
  thread.kind = kind
  void saveThread(thread)
  if (thread === activeThread()) applyThreadKind()
}

/** Leaves the session without a word; its thread stays as it is. Whoever signs out or goes to another room removes none. */
const leaveSession = (removesRoom = false) => {
  const { room, isOver, end } = state.coopSession ?? {}
  state.coopSession = null
  end?.()
  if (room) void leaveRoom(room, isOver ? 'gone' : removesRoom ? 'remove' : 'leave')
  redraw()
}

/** Leaves the session, of which its person keeps the conversation as a thread. Done once that is stored. */
export const keepAndLeave = async (removesRoom = false) => {
  const thread = state.coopSession?.thread
  if (!thread) return leaveSession(removesRoom)
  thread.updatedAt = dateText()
  if (thread.coopGuest) {
    thread.kind = guestKind(thread)
    if (thread.title.startsWith(t('Sessão CO-OP'))) {
      thread.title = `${t('Sessão compartilhada')} — ${new Date().toLocaleDateString(i18nLocale())}`
    }
    if (!thread.tags.includes('compartilhada')) thread.tags.push('compartilhada')
  }
  leaveSession(removesRoom)
  await saveThread(thread)
}

/** Ends this window's session: the host's end is the end of the room. */
export const coopEndSession = () => {
  const { coopSession: session } = state
  if (!session) return
  void keepAndLeave(coopIsHost())
  const { thread } = session
  if (!thread) return coopToast(t('Sessão CO-OP de código encerrada.'))
  if (thread === activeThread()) applyThreadKind()
  // It may end because its thread was deleted.
  if (state.threads.includes(thread)) coopToast(t('Sessão encerrada. A conversa foi salva nas suas threads.'))
}
