import type { EngineEvent } from '../../../common/coding'
import { takeEvent } from '../events'
import { isOpen } from '../message'
import type { CodeProjectState } from '../project'
import { forColleagues } from './event'

/** What agents ask their person stands in the room by itself, for as long as it waits: whoever comes in sees it too. */

type Asking = Extract<EngineEvent, { type: 'session.next.permission.asked' | 'question.v2.asked' }>

export const isAsking = (event: EngineEvent | null): event is Asking =>
  event?.type === 'session.next.permission.asked' || event?.type === 'question.v2.asked'

/** What waits in these projects, as colleagues get it. */
export const waitingIn = (projects: CodeProjectState[]) =>
  projects
    .flatMap(({ mensagens }) => mensagens.filter(isOpen))
    .map(card =>
      forColleagues(
        card.tipo === 'permissao'
          ? { type: 'session.next.permission.asked', data: card.pedido }
          : { type: 'question.v2.asked', data: card.pedido },
      ),
    )

/** Shows what the room says that waits, and no card that has gone from there. */
export const showWaiting = (project: CodeProjectState, told: unknown) => {
  const waiting = (Array.isArray(told) ? told : []).map(forColleagues).filter(isAsking)
  const ids = new Set(waiting.map(({ data }) => data.id))
  project.mensagens = project.mensagens.filter(one => !isOpen(one) || ids.has(one.pedido.id))
  for (const event of waiting) takeEvent(project, event)
}
