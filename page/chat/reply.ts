import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { clockOf } from '../threads/changes'
import { addLog } from '../threads/log'
import { type ChatMessage, hasFailed, newMessage, replaceFields } from '../threads/message'
import { storeThread } from '../threads/store'
import { activeThread, type Thread } from '../threads/thread'
import { callLocalLLM, callLocalLLMStream } from './client'
import { failureText, filteredReply, fullReply, stoppedEarly, unlessClosing } from './errors'
import { type ApiMessage, apiMessagesChatComDiretivas, construirApiMessagesChat } from './history'
import { goTo, standStill } from './list-scroll'
import { updateStreamingBubble, updateTrackerLive } from './live'
import type { ModelRequest } from './request'
import { maybeGenerateResumo } from './summary'
import { answerFollowers, type Turn, takeTurn } from './turn'

/** What a message says of which nothing ever came. */
export const failed = (failure: string): Partial<ChatMessage> => ({ content: failure, failure })

/** Whether a beginning is worth more than the `old` reply in whose place it came. */
const outgrows = (text = '', old?: ChatMessage) => text.trim().length > (old?.content?.trim().length ?? 0)

/** What is stored of a message while a model writes it: a reply that was interrupted, or still the `old` one. */
const interrupted = (message: ChatMessage, old?: ChatMessage) => {
  if (outgrows(message.content, old)) {
    return { ...message, failure: t('Resposta interrompida.') }
  }
  return old ?? { ...message, ...failed(stoppedEarly()) }
}

/** What came for a message, and why that is nothing or not all of it. */
export interface Arrived {
  arrived: Partial<ChatMessage>
  failure: string
}

/** Has the model write into a message as its words come. */
const listen = async (turn: Turn, history: ApiMessage[], message: ChatMessage): Promise<Arrived> => {
  const { request, signal } = turn
  const arrived: Partial<ChatMessage> = { content: '' }
  let failure = ''
  try {
    const { sources, knowledge, cut } = await callLocalLLMStream(history, request, {
      signal,
      onChunk(text) {
        if (!turn.stands()) return
        arrived.content = text
        updateStreamingBubble(message, text)
        turn.grew()
      },
      onReasoning(reasoning) {
        if (!turn.stands()) return
        arrived.reasoning = reasoning
        updateTrackerLive(message, reasoning)
        turn.grew()
      },
    })
    const isEmpty = !arrived.content?.trim()
    if (isEmpty && cut === 'content_filter') failure = filteredReply()
    else if (!isEmpty && cut) arrived.failure = cut === 'length' ? fullReply() : filteredReply()
    if (sources) arrived.sources = sources
    if (knowledge) arrived.knowledge = knowledge
    if (isEmpty && !failure && turn.stands()) {
      arrived.content = await callLocalLLM(history, request, signal)
      if (!arrived.content.trim()) {
        failure = t('A IA leu o arquivo, mas não retornou conteúdo. Tente pedir novamente ou selecione outro modelo.')
      }
    }
  } catch (error) {
    failure = failureText(error as Error)
  }
  return { arrived, failure }
}

/**
 * Has a message written by the model, or by the agent where that has the thread's answers, and tells whether a reply came.
 * One that broke off keeps what had arrived, and says what happened; unless more had, the `old` reply comes back.
 */
export const write = async (turn: Turn, history: ApiMessage[], message: ChatMessage, old?: ChatMessage) => {
  const { thread, signal } = turn
  turn.open(message, () => interrupted(message, old))
  void storeThread(thread)
  redraw()
  const ask = (await services.agent?.workFor(turn)) ?? listen
  const { arrived, failure } = await ask(turn, history, message)
  if (failure && !signal.aborted) await unlessClosing()
  if (!turn.stands()) return false
  turn.close(message)
  const comesBack = old && (failure || signal.aborted) && !outgrows(arrived.content, old)
  if (comesBack) {
    replaceFields(message, { ...old, ...(message.inactive && { inactive: true }) })
    if (!signal.aborted) coopToast(failure)
  } else if (!arrived.content?.trim()) Object.assign(message, arrived, failed(failure))
  else Object.assign(message, arrived, failure && { failure })
  // A newer copy of the thread may have come from elsewhere without it.
  if (!thread.messages.includes(message)) thread.messages.push(message)
  return !failure && !comesBack
}

/** Adds a sentence about a reply that gave none itself. */
const summarise = ({ request, message }: { request: ModelRequest; message: ChatMessage }) => {
  if (request.thread !== activeThread()) return
  const ask = async (prompt: string) => {
    const answer = await callLocalLLM([{ role: 'user', content: prompt }], request)
    // It comes below what the person looks at.
    standStill()
    return answer
  }
  return maybeGenerateResumo(request.thread!, message, ask)
}
answerFollowers.add({ name: 'summary', order: 20, follow: summarise })

const whyNoModel = (provider: string) => {
  const { label, modelsRefreshError, modelsRefreshValues } = state.llmProviders?.find(({ id }) => id === provider) ?? {}
  return modelsRefreshError
    ? `${label}: ${t(modelsRefreshError, modelsRefreshValues)}`
    : t('Nenhum provedor ou modelo de IA configurado. Vá em Configurações e configure um provedor com modelos.')
}

export interface Asking {
  /** An instruction for this one reply. */
  directive?: string
  /** Fields that the reply's message has besides its own. */
  reply?: Partial<ChatMessage>
}

/** Has the thread's last prompt answered, whatever the person looks at meanwhile. */
export const requestAIResponse = (thread: Thread, { directive, reply }: Asking = {}) =>
  takeTurn(thread, async turn => {
    const message = newMessage({ ...reply, role: 'ai', content: '', ts: Date.now() })
    const history = apiMessagesChatComDiretivas(thread, directive, thread.mcpAgentOn)
    thread.messages.push(message)
    if (!turn.request.model) {
      Object.assign(message, failed(whyNoModel(turn.request.provider)))
      return null
    }
    if (!(await write(turn, history, message))) return null
    addLog(thread, 'comment', 'Resposta recebida')
    return message
  })

/** A new answer begins where the old one did: often far above its end, where the person asked for it. */
const showBeginning = (message: ChatMessage) => {
  const at = state.currentChatMessages.indexOf(message)
  const bubble = document.querySelector(`#messages [data-message-index="${at}"]`)
  if (bubble) goTo(bubble)
}

/**
 * Asks for another answer in the place of a reply, which comes back if the new one breaks off early. A reply that never came
 * is asked for as it was the first time.
 */
export const requestNewResponse = async (message: ChatMessage) => {
  const thread = activeThread()
  if (!thread) return
  const before = thread.messages.slice(0, thread.messages.indexOf(message))
  const repeats = hasFailed(message)
  const history = repeats
    ? apiMessagesChatComDiretivas(thread, '', thread.mcpAgentOn, before)
    : construirApiMessagesChat(thread, before)
  if (!history.some(one => one.role === 'user')) return
  await takeTurn(thread, async turn => {
    const old = repeats ? undefined : { ...message }
    const { mid, role, coopReplyTo, coopReplyColor } = message
    // The new answer is a later version of the old one.
    const changedTs = clockOf(message)
    replaceFields(message, { mid, role, content: '', changedTs, ...(coopReplyTo && { coopReplyTo, coopReplyColor }) })
    if (message !== thread.messages.at(-1)) redraw(() => showBeginning(message))
    if (!(await write(turn, history, message, old))) return null
    addLog(thread, 'comment', 'Nova resposta gerada')
    // Nobody has followed one that broke off.
    if (repeats || old?.failure) return message
    void summarise({ request: turn.request, message })
    return null
  })
}
