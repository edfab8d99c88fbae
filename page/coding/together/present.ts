import type { EngineEvent, OfTurn } from '../../../common/coding'
import { takeEvent } from '../events'
import { type CodeMessage, isOpen, type PermissionCard, type QuestionCard } from '../message'
import { type CodeProjectState, isBusy } from '../project'
import { callOf } from '../tool-line'

/** Where among its messages the turn of a project begins that runs. Without one, all of them are over. */
export const beginningOf = (project: CodeProjectState) =>
  isBusy(project) ? project.mensagens.findLastIndex(({ tipo }) => tipo === 'pedido') + 1 : project.mensagens.length

/** A text's key, as the two ids that make it. */
const idsOf = (key: string) => {
  const at = key.lastIndexOf(':')
  return at < 0 ? [key, ''] : [key.slice(0, at), key.slice(at + 1)]
}

/** What an engine says until a message stands there as it does: for whoever missed that. */
export const eventsOf = (message: CodeMessage, turn: OfTurn): EngineEvent[] => {
  switch (message.tipo) {
    case 'fala':
    case 'pensamento': {
      if (message.isStreaming) return []
      const [assistantMessageID, id] = idsOf(message.textID)
      const data = { ...turn, assistantMessageID, text: message.content }
      return message.tipo === 'fala'
        ? [{ type: 'session.next.text.ended', data: { ...data, textID: id } }]
        : [{ type: 'session.next.reasoning.ended', data: { ...data, reasoningID: id } }]
    }
    case 'ferramenta': {
      const { callId: callID, estado, codigo: code } = message
      const called: EngineEvent = { type: 'session.next.tool.called', data: { ...turn, ...callOf(message) } }
      if (estado === 'rodando') return [called]
      return estado === 'feito' || code
        ? [called, { type: 'session.next.tool.success', data: { ...turn, callID, code } }]
        : [called, { type: 'session.next.tool.failed', data: { ...turn, callID, error: { message: '' } } }]
    }
    case 'permissao': {
      const { respondida, pedido } = message
      const asked: EngineEvent = { type: 'session.next.permission.asked', data: pedido }
      if (isOpen(message)) return [asked]
      // The person had allowed it before.
      const covered: EngineEvent = { type: 'session.next.permission.covered', data: { ...turn, id: pedido.id } }
      return respondida === 'auto' ? [asked, covered] : []
    }
    case 'pergunta':
      return isOpen(message) ? [{ type: 'question.v2.asked', data: message.pedido }] : []
    case 'erro': {
      const { id, motivo } = message
      // What the agent hasn't failed in itself has none.
      return id && motivo ? [{ type: 'session.error', data: { ...turn, ...{ id }, error: motivo } }] : []
    }
    default:
      return []
  }
}

/** What an event is about, which tells it from the others of its turn. */
export const aboutOf = ({ type, data }: EngineEvent) => {
  if ('assistantMessageID' in data) {
    return `${type} ${data.assistantMessageID}:${'textID' in data ? data.textID : data.reasoningID}`
  }
  return `${type} ${'callID' in data ? data.callID : 'id' in data ? data.id : ''}`
}

/** What of a project waits for its person or works just now: the ids of its cards and calls. */
export const openIn = ({ mensagens }: CodeProjectState) =>
  mensagens.flatMap(one => {
    if (one.tipo === 'ferramenta') return one.estado === 'rodando' ? one.callId : []
    return isOpen(one) ? one.pedido.id : []
  })

const isCard = (one: CodeMessage): one is PermissionCard | QuestionCard =>
  one.tipo === 'permissao' || one.tipo === 'pergunta'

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
  // Otherwise, an agent that goes on has its answer.
  const isOn = !isExact && !type.endsWith('asked')
  project.mensagens = project.mensagens.filter(
    one => !isCard(one) || (isOpen(one) && !(isOn && one.pedido.sessionID === data.sessionID)),
  )
}
