import type { EngineEvent } from '../../../common/coding'
import { takeEvent } from '../events'
import { isOpen, type PermissionCard, type QuestionCard } from '../message'
import type { CodeProjectState } from '../project'
import { forColleagues } from './event'

/*
 * What agents ask and do just now stands in the room by itself, for as long as it holds: whoever comes in sees what is asked, and
 * an end that nobody heard of is one all the same.
 */

type Asking = Extract<EngineEvent, { type: 'session.next.permission.asked' | 'question.v2.asked' }>

export const isAsking = (event: EngineEvent | null): event is Asking =>
  event?.type === 'session.next.permission.asked' || event?.type === 'question.v2.asked'

const asked = (card: PermissionCard | QuestionCard): Asking =>
  card.tipo === 'permissao'
    ? { type: 'session.next.permission.asked', data: card.pedido }
    : { type: 'question.v2.asked', data: card.pedido }

/** What waits for the host of these projects, as colleagues get it, and the calls of the tools at work. */
export const presentIn = (projects: CodeProjectState[]) => {
  const all = projects.flatMap(({ mensagens }) => mensagens)
  return {
    waiting: all.filter(isOpen).map(card => forColleagues(asked(card))),
    running: all.flatMap(one => (one.tipo === 'ferramenta' && one.estado === 'rodando' ? one.callId : [])),
  }
}

/** As it comes out of the room, which keeps no empty list. */
const list = (told: unknown): unknown[] => (Array.isArray(told) ? told : [])

/** Shows what the room says that waits, and nothing as open or at work that has gone from there. */
export const showPresent = (project: CodeProjectState, told: { waiting?: unknown; running?: unknown } | null) => {
  const waiting = list(told?.waiting).map(one => forColleagues(one as EngineEvent))
  const present = new Set([...waiting.filter(isAsking).map(({ data }) => data.id), ...list(told?.running)])
  project.mensagens = project.mensagens.filter(one => {
    if (one.tipo === 'ferramenta') return one.estado !== 'rodando' || present.has(one.callId)
    return !isOpen(one) || present.has(one.pedido.id)
  })
  for (const event of waiting.filter(isAsking)) takeEvent(project, event)
}
