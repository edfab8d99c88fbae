import { versions } from '../../chat/versions'
import { t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { state } from '../../kernel/state'
import { coopToast } from '../../kernel/toast'
import { estruturaDeDados, planOf, type StructurePlan, setPlan } from '../../structure/plan'
import { isEqual } from '../../threads/changes'
import type { ChatMessage } from '../../threads/message'
import { saveThread } from '../../threads/store'
import { activeThread, type Thread } from '../../threads/thread'
import { coopTagOutgoing, isMessageInRoom, versionInRoom } from './message-rooms'
import { findRoom } from './room'
import {
  type CoopSession,
  coopIsActive,
  coopIsHost,
  coopParticipant,
  coopSelf,
  coopSelfIdProvavel,
  isOnThread,
  sessionParts,
} from './session'

/** A plan, cut to what the database rules accept. */
const planForRoom = (plan: StructurePlan) => ({
  prompt: plan.prompt.slice(0, 4000),
  resumo: plan.resumo.slice(0, 4000),
  ramos: plan.ramos.slice(0, 12).map(({ nome, detalhe }) => ({
    nome: nome.slice(0, 200),
    detalhe: detalhe.slice(0, 2000),
  })),
  perguntas: plan.perguntas.slice(0, 12).map(text => text.slice(0, 1000)),
  passos: plan.passos.slice(0, 12).map(text => text.slice(0, 1000)),
  executado: plan.executado,
  continuacao: plan.continuacao,
  tema: plan.tema.slice(0, 200),
})
type RoomPlan = ReturnType<typeof planForRoom>

/** A plan as the room keeps it. */
export const coopEstruturaToDb = (plan: StructurePlan, { selfId, room }: CoopSession) => ({
  ...planForRoom(plan),
  owner: plan.owner ?? selfId,
  ownerName: plan.ownerName || coopSelf()?.name || '',
  updatedBy: selfId,
  ts: room!.live.serverTimestamp(),
})

/** The plans of the room as it has them, by `estruturaKey`. */
let plansInRoom: Record<string, unknown> = {}

export const planInRoom = (key: string) => plansInRoom[key]

/**
 * Merges a plan, text by text: `had` is the room's previous version, `theirs` its new one. Texts that were changed here (`mine`)
 * win. `cut` is `mine` as the room would store it, which may be shorter.
 */
const mergeTexts = <T>(had: T, cut: T, mine: T, theirs: T): T => {
  if (isEqual(had, theirs)) return mine
  if (Array.isArray(theirs)) {
    const [before, short, whole] = [had, cut, mine] as unknown[][]
    // A list of another length comes from a new plan, which replaces this one.
    if (short.length !== theirs.length) return theirs
    const merged = theirs.map((one, at) => mergeTexts(before[at], short[at], whole[at], one))
    return [...merged, ...whole.slice(theirs.length)] as T
  }
  if (theirs && typeof theirs === 'object') {
    const merged = Object.keys(theirs).map(name => {
      const field = name as keyof T
      return [field, mergeTexts(had?.[field], cut[field], mine[field], theirs[field])]
    })
    return Object.fromEntries(merged)
  }
  return isEqual(had, cut) ? theirs : mine
}

export const mergePlans = (had: StructurePlan, mine: StructurePlan, theirs: StructurePlan): StructurePlan => ({
  ...mine,
  ...mergeTexts<RoomPlan>(planForRoom(had), planForRoom(mine), mine, planForRoom(theirs)),
  owner: theirs.owner || mine.owner,
  ownerName: theirs.ownerName || mine.ownerName,
})

const applyRoomPlans = ({ thread, room }: CoopSession, received: Record<string, unknown>) => {
  const before = plansInRoom
  plansInRoom = received
  let changed = false
  for (const latest of thread.messages) {
    const message = versionInRoom(room?.code, latest)
    const key = message?.estruturaKey
    if (!key || !received[key] || isEqual(before[key], received[key])) continue
    const mine = planOf(message)
    const plan = mergePlans(estruturaDeDados(before[key] ?? mine), mine, estruturaDeDados(received[key]))
    if (isEqual(plan, mine)) continue
    setPlan(message, plan)
    changed = true
  }
  if (!changed) return
  void saveThread(thread)
}

/** The paths and values of all fields in a record, at any depth. */
const fieldsByPath = (value: unknown, path = ''): [string, unknown][] =>
  value && typeof value === 'object' && !('.sv' in value)
    ? Object.entries(value).flatMap(([name, part]) => fieldsByPath(part, path ? `${path}/${name}` : name))
    : [[path, value]]

/** Sends only the fields that differ from the room's copy, since others edit the same plan. */
const publishPlan = (session: CoopSession, message: ChatMessage) => {
  const { room, thread } = session
  const key = message.estruturaKey
  if (!room || room.ended || !key || !thread.messages.includes(message) || !isMessageInRoom(room.code, message)) return
  const current = new Map(fieldsByPath(plansInRoom[key] ?? {}))
  const next = new Map(fieldsByPath(coopEstruturaToDb(planOf(message), session)))
  const changes = [...next].filter(([path, value]) => path === 'updatedBy' || current.get(path) !== value)
  const removed = [...current.keys()].filter(path => !next.has(path)).map(path => [path, null])
  room.live
    .update(room.at(`estruturas/${key}`), Object.fromEntries([...changes, ...removed]))
    .catch(error => console.warn('[coop] update estrutura falhou:', error.message))
}

/** Call it before a plan is edited. Outside of a session, the edit stays here, and the room's version goes to `earlier`. */
export const beforePlanEdit = (thread: Thread, message: ChatMessage) => {
  if (!thread.coopRoom || coopIsActive(thread) || !isMessageInRoom(thread.coopRoom, message)) return
  message.earlier = versions(message)
  coopTagOutgoing(thread, message, null)
}

const SEND_DELAY_MS = 500
const sendTimers = new Map<ChatMessage, ReturnType<typeof setTimeout>>()

/** Call it after a plan was edited. The room gets the edit at the next pause in typing, or `atOnce`. */
export const afterPlanEdit = (message: ChatMessage, atOnce = false) => {
  const { coopSession: session } = state
  if (!isOnThread(session) || !session.room || !message.estruturaKey) return
  clearTimeout(sendTimers.get(message))
  const send = () => {
    sendTimers.delete(message)
    if (state.coopSession === session) publishPlan(session, message)
  }
  if (atOnce) send()
  else sendTimers.set(message, setTimeout(send, SEND_DELAY_MS))
}

/** Whether the plan is shared: the session's room, or else the open thread's, has it. */
const isPlanShared = (message: ChatMessage) =>
  !!message.estruturaKey && isMessageInRoom(state.coopSession?.room?.code ?? activeThread()?.coopRoom, message)

/** Owners whose plans this person may run outside of a session, as the host of a room that they have left. */
const takenOver = new Set<string>()
const askedAt = new Map<string, number>()

/** Outside of a session, looks in the room whether this person is the host there and the plan's owner has left. */
const checkTakeover = async (code: string, owner: string, me: string) => {
  if (Date.now() - (askedAt.get(code + owner) ?? 0) < 20_000) return
  askedAt.set(code + owner, Date.now())
  const { read } = await findRoom(code, me)
  const [host, online] = await Promise.all([read('meta/host'), read(`participants/${owner}/online`)])
  if (host !== me || online) return
  takenOver.add(owner)
  coopToast(t('O dono da estrutura saiu da sala — como anfitrião, você pode executá-la.'))
  redraw()
}

/**
 * Who may run a shared plan; null for one that no room has. Everybody may edit it, but only its owner runs it, or the host once
 * the owner has left.
 */
export const planSharing = (message: ChatMessage) => {
  if (!isPlanShared(message)) return null
  const { owner = '', ownerName = '' } = planOf(message) as { owner?: string; ownerName?: string }
  const me = coopSelfIdProvavel()
  const [isLive, code] = [coopIsActive(), activeThread()?.coopRoom]
  const isTakenOver = isLive ? coopIsHost() && !coopParticipant(owner)?.online : takenOver.has(owner)
  const isMine = !owner || !me || me === owner || isTakenOver
  if (!isMine && !isLive && code) checkTakeover(code, owner, me).catch(() => {}) // The plan stays locked.
  return { isMine, ownerName: coopParticipant(owner)?.name ?? ownerName, isLive }
}

sessionParts.add({
  name: 'plans',
  order: 15,
  begin(session, room) {
    plansInRoom = {}
    room.follow('estruturas', found => applyRoomPlans(session, found ?? {}))
  },
})
