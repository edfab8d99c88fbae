import type { EngineEvent } from '../../common/coding'
import { updateStreamingBubble } from '../chat/live'
import { redraw } from '../kernel/markup'
import { trouble } from './error'
import { isOpen, type Speech, type ToolLine } from './message'
import { type CodeProjectState, giveBack } from './project'
import { endOf, newToolLine } from './tool-line'

/** Signs that the agent gets on. An API that refuses again and again is none. */
const CODE_EV_PROGRESSO = /^session\.next\.(text|reasoning|tool)\./

const speechOf = ({ mensagens }: CodeProjectState, tipo: Speech['tipo'], textID: string) => {
  const found = mensagens.findLast(
    (one): one is Speech => 'textID' in one && one.tipo === tipo && one.textID === textID,
  )
  if (found) return found
  const speech: Speech = { tipo, textID, content: '', isStreaming: true }
  mensagens.push(speech)
  redraw()
  return speech
}

export type Piece = Extract<EngineEvent, { data: { delta: string } }>['data']

/** By which a speech is known. */
const keyOf = (piece: Piece) => `${piece.assistantMessageID}:${'textID' in piece ? piece.textID : piece.reasoningID}`

/** What a piece goes on with. */
const speechWith = (project: CodeProjectState, piece: Piece) =>
  speechOf(project, 'textID' in piece ? 'fala' : 'pensamento', keyOf(piece))

const add = (speech: Speech, delta: string) => {
  if (!speech.isStreaming) {
    // An answer that was cut goes on.
    speech.isStreaming = true
    redraw()
  }
  updateStreamingBubble(speech, speech.content + delta)
}

/** The whole text, once it has ended: it also mends what got lost on the way. Without any, what came was something else. */
const complete = (project: CodeProjectState, tipo: Speech['tipo'], textID: string, text: string) => {
  const speech = speechOf(project, tipo, textID)
  Object.assign(speech, { content: text, isStreaming: false })
  if (!text) project.mensagens.splice(project.mensagens.indexOf(speech), 1)
}

/** The line of a tool that was called. */
export const lineOf = ({ mensagens }: CodeProjectState, callID: string) =>
  mensagens.findLast((one): one is ToolLine => one.tipo === 'ferramenta' && one.callId === callID)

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
      add(speechWith(project, data), data.delta)
      break
    case 'session.next.text.ended':
      complete(project, 'fala', `${data.assistantMessageID}:${data.textID}`, data.text)
      break
    case 'session.next.reasoning.ended':
      complete(project, 'pensamento', `${data.assistantMessageID}:${data.reasoningID}`, data.text)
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
      if (!mensagens.some(one => one.tipo === 'permissao' && one.pedido.id === data.id)) {
        mensagens.push({ tipo: 'permissao', pedido: data })
      }
      break
    case 'session.next.permission.withdrawn':
    case 'session.next.permission.covered': {
      const card = mensagens.findLast(one => one.tipo === 'permissao' && one.pedido.id === data.id)
      if (card?.tipo === 'permissao') card.respondida = type.endsWith('covered') ? 'always' : 'acesso'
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
      const { message, words } = data.error
      const texto = 'A API recusou; tentando de novo ({n}ª)'
      const why = message && {
        texto: 'A API recusou; tentando de novo ({n}ª) — {motivo}',
        motivo: { message, words },
      }
      mensagens.push({ tipo: 'aviso', texto, valores: { n }, ...why })
      break
    }
    case 'session.error':
      mensagens.push(trouble(data.error))
  }
}

/** Makes room for all that has been said so far of a part, if the page has less of it. */
export const beginsAnew = (project: CodeProjectState, piece: Piece) => {
  const speech = speechWith(project, piece)
  // A text only grows, so that the longer one is the newer.
  if (speech.content.length >= piece.delta.length) return false
  speech.content = ''
  return true
}
