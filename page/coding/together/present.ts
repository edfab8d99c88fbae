import type { EngineEvent } from '../../../common/coding'
import { takeEvent } from '../events'
import { isCard, isOpen } from '../message'
import type { CodeProjectState } from '../project'

/** What of a project waits for its person or works just now: the ids of its cards and calls. */
export const openIn = ({ mensagens }: CodeProjectState) =>
  mensagens.flatMap(one => {
    if (one.tipo === 'ferramenta') return one.estado === 'rodando' ? one.callId : []
    return isOpen(one) ? one.pedido.id : []
  })

/** Takes away the cards that somebody has answered, and all that is no longer open by what its host says. */
export const keepOpen = (project: CodeProjectState, open: unknown[]) => {
  project.mensagens = project.mensagens.filter(one => {
    if (one.tipo === 'ferramenta') return one.estado !== 'rodando' || open.includes(one.callId)
    return !isCard(one) || (isOpen(one) && open.includes(one.pedido.id))
  })
}

/** Shows a colleague what has happened, and nothing twice. `isExact`: its host also says by itself what is open. */
export const showEvent = (project: CodeProjectState, event: EngineEvent, isExact: boolean) => {
  const { type, data } = event
  const id = type === 'session.error' && 'id' in data ? `${data.id}` : undefined
  if (id && project.mensagens.some(one => one.tipo === 'erro' && one.id === id)) return
  takeEvent(project, event)
  const last = project.mensagens.at(-1)
  if (id && last?.tipo === 'erro') last.id = id
  // Where the host doesn't say what is open, an agent that goes on has its answer.
  const isOn = !isExact && !type.endsWith('asked')
  project.mensagens = project.mensagens.filter(
    one => !isCard(one) || (isOpen(one) && !(isOn && one.pedido.sessionID === data.sessionID)),
  )
}
