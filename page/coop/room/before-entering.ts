import { MAX_PARTICIPANTS } from '../../../common/rooms'
import { t } from '../../kernel/language'
import { state } from '../../kernel/state'
import { coopToast } from '../../kernel/toast'
import { placeInRoom } from '../guests/tab-values'
import { freeColors } from './colors'
import { distinctNames, freeName } from './names'
import { hideAgents, type Room, wasRemoved, withTimeout } from './room'
import { COOP_COLORS, ownName, type Participant, type RoomMeta, type Session } from './session'

// What is read from a room and written to it before this window enters.

/** Whether the database rules admit this person only as a guest. That includes accounts without an accepted invitation. */
export const isGuest = async ({ live, at, selfId }: Room) => {
  const role = await withTimeout(live.get(live.child(at().root, `roles/${selfId.replace(/^u_/, '')}`)))
  return !role.exists() || role.val() === 'guest'
}

/** Whether the room has another host, who is online. */
export const hasOtherHost = async ({ read, selfId }: Room): Promise<boolean> => {
  const host = await read('meta/host')
  return !!host && host !== selfId && !!(await read(`participants/${host}/online`))
}

/** Whether another window of this host shows coding agents in a thread's room. What a closed window showed is deleted. */
const hasAgentsElsewhere = async (room: Room) => {
  const { host, code, threadKind }: RoomMeta = (await room.read('meta')) ?? {}
  if (host !== room.selfId || !code || !threadKind) return false
  if (await room.read(`participants/${host}/online`)) return true
  await withTimeout(hideAgents(room))
  return false
}

/**
 * Writes the room's `meta`. A code belongs to whoever used it first: resolves to false if this person `reopens` a room whose
 * code is somebody else's.
 */
export const writeMeta = async (session: Session, room: Room, title: string, reopens = false) => {
  const { selfId, thread } = session
  const { live, at, code } = room
  const kind = thread ? thread.kind && { threadKind: thread.kind } : { code: true as const }
  session.meta = { host: selfId, hostLang: state.i18nLang, ...kind }
  if (reopens && (await hasAgentsElsewhere(room))) session.meta.code = true
  const time = live.serverTimestamp()
  const meta = {
    ...session.meta,
    threadTitle: title.slice(0, 200),
    createdAt: time,
    ...(reopens && { reopenedAt: time }),
  }
  const updates = {
    [`founders/${code}`]: selfId.replace(/^u_/, ''),
    [`rooms/${code}/meta`]: meta,
    // Another host may have removed this person meanwhile, but nobody can be locked out of their own room.
    [`rooms/${code}/removed/${selfId}`]: null,
  }
  try {
    await withTimeout(live.update(at().root, updates))
    return true
  } catch (error) {
    if (reopens && /permission/i.test((error as Error).message)) return false
    throw error
  }
}

const refuse = (text: string) => {
  coopToast(text)
  return null
}

/** Checks whether this person may join, and with which name and colour. If not, a notice says why. */
export const checkAdmission = async (room: Room) => {
  const { code, selfId } = room
  const meta: RoomMeta | null = await room.read('meta')
  const others: Record<string, Partial<Participant>> = { ...(await room.read('participants')) }
  if (!meta?.host) return refuse(t('Sala não encontrada: ') + code)
  if (await wasRemoved(room)) return refuse(t('O anfitrião tirou você desta sala.'))
  if (meta.host === selfId && meta.threadKind && !(await hasAgentsElsewhere(room))) delete meta.code
  delete others[selfId]
  if (state.currentUser?.guest && !others[meta.host]?.online) {
    return refuse(t('O anfitrião não está na sala agora. Convidados só podem entrar enquanto ele estiver online.'))
  }
  const present = Object.values(others).filter(({ online }) => online)
  if (meta.host !== selfId && placeInRoom.get() !== code && present.length >= MAX_PARTICIPANTS)
    return refuse(t('A sala está cheia (6 participantes).'))
  // People and models tell each other apart by their names.
  const name = freeName(ownName(t('Convidado')).trim().slice(0, 110), [...distinctNames(others, meta.host).values()])
  return { meta, name, color: freeColors(others)[0] ?? COOP_COLORS[0] }
}
