import type { EngineEvent } from '../../../common/coding'
import { applyEvent } from '../apply-event'
import { isCard, isOpen } from '../message'
import type { CodeProjectState } from '../project'

/** The ids of a project's open cards and running tool calls. */
export const openIds = ({ mensagens }: CodeProjectState) =>
  mensagens.flatMap(message => {
    if (message.tipo === 'ferramenta') return message.estado === 'rodando' ? message.callId : []
    return isOpen(message) ? message.pedido.id : []
  })

/** Removes answered cards, and the cards and running calls that the host no longer lists as `open`. */
export const removeClosed = (project: CodeProjectState, open: unknown[]) => {
  project.mensagens = project.mensagens.filter(message => {
    if (message.tipo === 'ferramenta') return message.estado !== 'rodando' || open.includes(message.callId)
    return !isCard(message) || (isOpen(message) && open.includes(message.pedido.id))
  })
}

/** Adds an event to a watched project, but never the same error twice. `hasOpenList`: the host also sends what is open. */
export const showEvent = (project: CodeProjectState, event: EngineEvent, hasOpenList: boolean) => {
  const { type, data } = event
  const id = type === 'session.error' && 'id' in data ? `${data.id}` : undefined
  if (id && project.mensagens.some(one => one.tipo === 'erro' && one.id === id)) return
  applyEvent(project, event)
  const last = project.mensagens.at(-1)
  if (id && last?.tipo === 'erro') last.id = id
  // Without a list of what is open, an agent that goes on must have got its answer.
  const hasContinued = !hasOpenList && !type.endsWith('asked')
  project.mensagens = project.mensagens.filter(
    one => !isCard(one) || (isOpen(one) && !(hasContinued && one.pedido.sessionID === data.sessionID)),
  )
}
