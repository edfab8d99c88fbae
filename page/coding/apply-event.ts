import type { EngineEvent } from '../../common/coding'
import { updateStreamingBubble } from '../chat/growing-text'
import { redraw } from '../kernel/markup'
import { failureNotice } from './error'
import { isOpen, type PermissionCard, type Speech, type ToolLine } from './message'
import { type CodeProjectState, returnToPrompt } from './project'
import { newToolLine, toolOutcome } from './tool-line'

/** Events that count as progress. Retries don't: an API may refuse forever. */
const CODE_EV_PROGRESSO = /^session\.next\.(text|reasoning|tool)\./

type Part = Extract<EngineEvent, { data: { assistantMessageID: string } }>['data']

/** The message that a part of an answer belongs to, added if the part is new. */
const speechOf = ({ mensagens }: CodeProjectState, part: Part) => {
  const tipo = 'textID' in part ? 'fala' : 'pensamento'
  const textID = `${part.assistantMessageID}:${'textID' in part ? part.textID : part.reasoningID}`
  const existing = mensagens.findLast(
    (one): one is Speech => 'textID' in one && one.tipo === tipo && one.textID === textID,
  )
  if (existing) return existing
  const speech: Speech = { tipo, textID, content: '', isStreaming: true }
  mensagens.push(speech)
  redraw()
  return speech
}

const add = (speech: Speech, delta: string) => {
  if (!speech.isStreaming) {
    // The engine continues an answer that had been cut off.
    speech.isStreaming = true
    redraw()
  }
  updateStreamingBubble(speech, speech.content + delta)
}

/** Sets the final text of a part, which also repairs lost deltas. An empty one removes it: the model had only been thinking. */
const completePart = (project: CodeProjectState, part: Part & { text: string }) => {
  const { text } = part
  const speech = speechOf(project, part)
  Object.assign(speech, { content: text, isStreaming: false })
  if (!text) project.mensagens.splice(project.mensagens.indexOf(speech), 1)
}

/** The line of a tool call. */
export const toolLineOf = ({ mensagens }: CodeProjectState, callID: string) =>
  mensagens.findLast((one): one is ToolLine => one.tipo === 'ferramenta' && one.callId === callID)

/** The card of a permission request. */
export const permissionOf = ({ mensagens }: CodeProjectState, id: string) =>
  mensagens.findLast((one): one is PermissionCard => one.tipo === 'permissao' && one.pedido.id === id)

/** Closes what a turn leaves open. Answers that the person was writing into its questions move to the prompt box. */
export const closeTurn = (project: CodeProjectState) => {
  project.phase = 'idle'
  for (const message of project.mensagens) {
    if (isOpen(message)) {
      message.expirou = true
      if (message.tipo === 'pergunta') for (const text of message.escritas) returnToPrompt(project, text)
    } else if ('isStreaming' in message) message.isStreaming = false
    else if (message.tipo === 'ferramenta' && message.estado === 'rodando') message.estado = 'falhou'
  }
}

/**
 * Applies an engine event to its project, on the screen or not. Nothing else writes events into a conversation. What the page
 * does in response, such as sending the next prompt, belongs elsewhere.
 */
export const applyEvent = (project: CodeProjectState, { type, data, n }: EngineEvent) => {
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
      completePart(project, data)
      break
    case 'session.next.tool.called': {
      const line = toolLineOf(project, data.callID)
      // After the host of a watched project reloads, the turn is sent again, and with it the end of this call.
      if (line)
        Object.assign(line, { estado: 'rodando', codigo: undefined, erro: undefined } satisfies Partial<ToolLine>)
      else mensagens.push(newToolLine(data, project.pasta))
      break
    }
    case 'session.next.tool.success':
    case 'session.next.tool.failed':
      Object.assign(toolLineOf(project, data.callID) ?? {}, toolOutcome(data))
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
      const notice = data.error.message
        ? { texto: 'A API recusou; tentando de novo ({n}ª) — {motivo}', motivo: data.error }
        : { texto: 'A API recusou; tentando de novo ({n}ª)' }
      mensagens.push({ tipo: 'aviso', valores: { n }, ...notice })
      break
    }
    case 'session.error':
      mensagens.push(failureNotice(data.error))
  }
}

/** Returns whether `piece`, which has all text of a part so far, is newer than the page's. If so, empties the part for it. */
export const resetIfBehind = (project: CodeProjectState, piece: Part & { delta: string }) => {
  const speech = speechOf(project, piece)
  // A text only grows, so the longer one is newer.
  if (speech.content.length >= piece.delta.length) return false
  speech.content = ''
  return true
}
