import { versions } from '../../chat/versions'
import { t } from '../../kernel/language'
import { redraw } from '../../kernel/markup'
import { coopToast } from '../../kernel/notice'
import { state } from '../../kernel/state'
import { estruturaDeDados, planOf, type StructurePlan, setPlan } from '../../structure/plan'
import { same } from '../../threads/changes'
import type { ChatMessage } from '../../threads/message'
import { saveThread } from '../../threads/store'
import { activeThread, type Thread } from '../../threads/thread'
import { asKnown, coopTagOutgoing, isKnown } from './marks'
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
const shared = (plan: StructurePlan) => ({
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
type Shared = ReturnType<typeof shared>

/** A plan as the room keeps it. */
export const coopEstruturaToDb = (plan: StructurePlan, { selfId, room }: CoopSession) => ({
  ...shared(plan),
  owner: plan.owner ?? selfId,
  ownerName: plan.ownerName || coopSelf()?.name || '',
  updatedBy: selfId,
  ts: room!.live.serverTimestamp(),
})

/** The plans of the room as it has them, by `estruturaKey`. */
let cards: Record<string, unknown> = {}

export const cardInRoom = (key: string) => cards[key]

/**
 * Merges a plan, text by text: `had` is the room's previous version, `theirs` its new one. Texts that were changed here (`mine`)
 * win. `cut` is `mine` as the room would store it, which may be shorter.
 */
const joined = <T>(had: T, cut: T, mine: T, theirs: T): T => {
  if (same(had, theirs)) return mine
  if (Array.isArray(theirs)) {
    const [before, short, whole] = [had, cut, mine] as unknown[][]
    // A list of another length comes from a new plan, which replaces this one.
    if (short.length !== theirs.length) return theirs
    const all = theirs.map((one, at) => joined(before[at], short[at], whole[at], one))
    return [...all, ...whole.slice(theirs.length)] as T
  }
  if (theirs && typeof theirs === 'object') {
    const all = Object.keys(theirs).map(name => {
      const field = name as keyof T
      return [field, joined(had?.[field], cut[field], mine[field], theirs[field])]
    })
    return Object.fromEntries(all)
  }
  return same(had, cut) ? theirs : mine
}

export const joinPlans = (had: StructurePlan, mine: StructurePlan, theirs: StructurePlan): StructurePlan => ({
  ...mine,
  ...joined<Shared>(shared(had), shared(mine), mine, shared(theirs)),
  owner: theirs.owner || mine.owner,
  ownerName: theirs.ownerName || mine.ownerName,
})

const follow = ({ thread, room }: CoopSession, now: Record<string, unknown>) => {
  const before = cards
  cards = now
  let changed = false
  for (const one of thread.messages) {
    const message = asKnown(room?.code, one)
    const key = message?.estruturaKey
    if (!key || !now[key] || same(before[key], now[key])) continue
    const mine = planOf(message)
    const plan = joinPlans(estruturaDeDados(before[key] ?? mine), mine, estruturaDeDados(now[key]))
    if (same(plan, mine)) continue
    setPlan(message, plan)
    changed = true
  }
  if (!changed) return
  void saveThread(thread)
}

/** The paths and values of all fields in a record, at any depth. */
const leaves = (value: unknown, path = ''): [string, unknown][] =>
  value && typeof value === 'object' && !('.sv' in value)
    ? Object.entries(value).flatMap(([name, part]) => leaves(part, path ? `${path}/${name}` : name))
    : [[path, value]]

/** Sends only the fields that differ from the room's copy, since others edit the same plan. */
const push = (session: CoopSession, message: ChatMessage) => {
  const { room, thread } = session
  const key = message.estruturaKey
  if (!room || room.ended || !key || !thread.messages.includes(message) || !isKnown(room.code, message)) return
  const had = new Map(leaves(cards[key] ?? {}))
  const next = new Map(leaves(coopEstruturaToDb(planOf(message), session)))
  const changes = [...next].filter(([path, value]) => path === 'updatedBy' || had.get(path) !== value)
  const gone = [...had.keys()].filter(path => !next.has(path)).map(path => [path, null])
  room.live
    .update(room.at(`estruturas/${key}`), Object.fromEntries([...changes, ...gone]))
    .catch(error => console.warn('[coop] update estrutura falhou:', error.message))
}

/** Call it before a plan is edited. Outside of a session, the edit stays here, and the room's version goes to `earlier`. */
export const planChanges = (thread: Thread, message: ChatMessage) => {
  if (!thread.coopRoom || coopIsActive(thread) || !isKnown(thread.coopRoom, message)) return
  message.earlier = versions(message)
  coopTagOutgoing(thread, message, null)
}

const PAUSE = 500
const waiting = new Map<ChatMessage, ReturnType<typeof setTimeout>>()

/** Call it after a plan was edited. The room gets the edit at the next pause in typing, or `atOnce`. */
export const planChanged = (message: ChatMessage, atOnce = false) => {
  const { coopSession: session } = state
  if (!isOnThread(session) || !session.room || !message.estruturaKey) return
  clearTimeout(waiting.get(message))
  const send = () => {
    waiting.delete(message)
    if (state.coopSession === session) push(session, message)
  }
  if (atOnce) send()
  else waiting.set(message, setTimeout(send, PAUSE))
}

/** Whether the plan is shared: the session's room, or else the open thread's, has it. */
const isOfRoom = (message: ChatMessage) =>
  !!message.estruturaKey && isKnown(state.coopSession?.room?.code ?? activeThread()?.coopRoom, message)

/** Owners whose plans this person may run outside of a session, as the host of a room that they have left. */
const takenOver = new Set<string>()
const asked = new Map<string, number>()

/** Outside of a session, looks in the room whether this person is the host there and the plan's owner has left. */
const askRoom = async (code: string, owner: string, me: string) => {
  if (Date.now() - (asked.get(code + owner) ?? 0) < 20_000) return
  asked.set(code + owner, Date.now())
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
  if (!isOfRoom(message)) return null
  const { owner = '', ownerName = '' } = planOf(message) as { owner?: string; ownerName?: string }
  const me = coopSelfIdProvavel()
  const [isLive, code] = [coopIsActive(), activeThread()?.coopRoom]
  const isLeft = isLive ? coopIsHost() && !coopParticipant(owner)?.online : takenOver.has(owner)
  const isMine = !owner || !me || me === owner || isLeft
  if (!isMine && !isLive && code) askRoom(code, owner, me).catch(() => {}) // The plan stays locked.
  return { isMine, ownerName: coopParticipant(owner)?.name ?? ownerName, isLive }
}

sessionParts.add({
  name: 'plans',
  order: 15,
  begin(session, room) {
    cards = {}
    room.follow('estruturas', found => follow(session, found ?? {}))
  },
})
