import type { EngineEvent } from '../../common/coding'
import { updateStreamingBubble } from '../chat/live'
import { redraw } from '../kernel/markup'
import { trouble } from './error'
import { isOpen, type PermissionCard, type Speech, type ToolLine } from './message'
import { type CodeProjectState, giveBack } from './project'
import { endOf, newToolLine } from './tool-line'

/** Signs that the agent gets on. An API that refuses again and again is none. */
const CODE_EV_PROGRESSO = /^session\.next\.(text|reasoning|tool)\./

type Part = Extract<EngineEvent, { data: { assistantMessageID: string } }>['data']

/** What a part of an answer is written into. */
const speechOf = ({ mensagens }: CodeProjectState, part: Part) => {
  const tipo = 'textID' in part ? 'fala' : 'pensamento'
  const textID = `${part.assistantMessageID}:${'textID' in part ? part.textID : part.reasoningID}`
  const found = mensagens.findLast(
    (one): one is Speech => 'textID' in one && one.tipo === tipo && one.textID === textID,
  )
  if (found) return found
  const speech: Speech = { tipo, textID, content: '', isStreaming: true }
  mensagens.push(speech)
  redraw()
  return speech
}

const add = (speech: Speech, delta: string) => {
  if (!speech.isStreaming) {
    // An answer that was cut goes on.
    speech.isStreaming = true
    redraw()
  }
  updateStreamingBubble(speech, speech.content + delta)
}

/** The whole text, once it has ended: it also mends what got lost on the way. Without any, what came was something else. */
const complete = (project: CodeProjectState, part: Part & { text: string }) => {
  const { text } = part
  const speech = speechOf(project, part)
  Object.assign(speech, { content: text, isStreaming: false })
  if (!text) project.mensagens.splice(project.mensagens.indexOf(speech), 1)
}

/** The line of a tool that was called. */
export const lineOf = ({ mensagens }: CodeProjectState, callID: string) =>
  mensagens.findLast((one): one is ToolLine => one.tipo === 'ferramenta' && one.callId === callID)

/** The card with which the agent asks for something. */
export const permissionOf = ({ mensagens }: CodeProjectState, id: string) =>
  mensagens.findLast((one): one is PermissionCard => one.tipo === 'permissao' && one.pedido.id === id)

/** The turn is over, and what it leaves open is closed: nobody waits for an answer any more. */
export const closeTurn = (project: CodeProjectState) => {
  project.phase = 'idle'
  for (const message of project.mensagens) {
    if (isOpen(message)) {
      message.expirou = true
      if (message.tipo === 'pergunta') for (const text of message.escritas) giveBack(project, text)
    } else if ('isStreaming' in message) message.isStreaming = false
    else if (message.tipo === 'ferramenta' && message.estado === 'rodando') message.estado = 'falhou'
  }
}

/**
 * Writes what the engine tells into the project that it is about, whether that one shows or not: the only way from an event
 * to a conversation. What the page does about an event, such as sending the next prompt, is not done here.
 */
export const takeEvent = (project: CodeProjectState, { type, data, n }: EngineEvent) => {
  const { mensagens } = project
  if (n !== undefined && !('delta' in data)) project.heard = n + 1
  if (CODE_EV_PROGRESSO.test(type)) project.ultimoEvento = Date.now()
  switch (type) {
    case 'session.next.text.delta':
    case 'session.next.reasoning.delta':
      add(speechOf(project, data), data.delta)
      break
    case 'session.next.text.ended':
    case 'session.next.reasoning.ended':
      complete(project, data)
      break
    case 'session.next.tool.called': {
      const line = lineOf(project, data.callID)
      // One that is told again is at work again.
      if (line)
        Object.assign(line, { estado: 'rodando', codigo: undefined, erro: undefined } satisfies Partial<ToolLine>)
      else mensagens.push(newToolLine(data, project.pasta))
      break
    }
    case 'session.next.tool.success':
    case 'session.next.tool.failed':
      Object.assign(lineOf(project, data.callID) ?? {}, endOf(data))
      break
    case 'session.next.permission.asked':
      if (!permissionOf(project, data.id)) mensagens.push({ tipo: 'permissao', pedido: data })
      break
    case 'session.next.permission.withdrawn':
    case 'session.next.permission.covered': {
      const card = permissionOf(project, data.id)
      if (card) card.respondida = type.endsWith('covered') ? 'always' : 'acesso'
      break
    }
    case 'session.next.permission.kept':
      project.sempre = data.always
      break
    case 'question.v2.asked':
      if (data.questions.length && !mensagens.some(one => one.tipo === 'pergunta' && one.pedido.id === data.id)) {
        const { questions } = data
        mensagens.push({
          tipo: 'pergunta',
          pedido: data,
          escolhas: questions.map(() => []),
          escritas: questions.map(() => ''),
        })
      }
      break
    case 'session.next.retried': {
      const n = ++project.retentativas
      const why = data.error.message
        ? { texto: 'A API recusou; tentando de novo ({n}ª) — {motivo}', motivo: data.error }
        : { texto: 'A API recusou; tentando de novo ({n}ª)' }
      mensagens.push({ tipo: 'aviso', valores: { n }, ...why })
      break
    }
    case 'session.error':
      mensagens.push(trouble(data.error))
  }
}

/** Makes room for all that has been said so far of a part, if the page has less of it. */
export const beginsAnew = (project: CodeProjectState, piece: Part & { delta: string }) => {
  const speech = speechOf(project, piece)
  // A text only grows, so that the longer one is the newer.
  if (speech.content.length >= piece.delta.length) return false
  speech.content = ''
  return true
}
