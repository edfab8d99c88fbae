import type { EngineEvent } from '../../../common/coding'
import { takeEvent } from '../events'
import { isCard, isOpen } from '../message'
import type { CodeProjectState } from '../project'

/** The ids of a project's open cards and running tool calls. */
export const openIn = ({ mensagens }: CodeProjectState) =>
  mensagens.flatMap(one => {
    if (one.tipo === 'ferramenta') return one.estado === 'rodando' ? one.callId : []
    return isOpen(one) ? one.pedido.id : []
  })

/** Removes answered cards, and the cards and running calls that the host no longer lists as `open`. */
export const keepOpen = (project: CodeProjectState, open: unknown[]) => {
  project.mensagens = project.mensagens.filter(one => {
    if (one.tipo === 'ferramenta') return one.estado !== 'rodando' || open.includes(one.callId)
    return !isCard(one) || (isOpen(one) && open.includes(one.pedido.id))
  })
}

/** Adds an event to a watched project, but never the same error twice. `isExact`: the host also lists what is open. */
export const showEvent = (project: CodeProjectState, event: EngineEvent, isExact: boolean) => {
  const { type, data } = event
  const id = type === 'session.error' && 'id' in data ? `${data.id}` : undefined
  if (id && project.mensagens.some(one => one.tipo === 'erro' && one.id === id)) return
  takeEvent(project, event)
  const last = project.mensagens.at(-1)
  if (id && last?.tipo === 'erro') last.id = id
  // Without that list, an agent that goes on must have got its answer.
  const isOn = !isExact && !type.endsWith('asked')
  project.mensagens = project.mensagens.filter(
    one => !isCard(one) || (isOpen(one) && !(isOn && one.pedido.sessionID === data.sessionID)),
  )
}
