import { withRemark } from '../content/fences'
import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { clockOf } from '../threads/changes'
import { addLog } from '../threads/log'
import { type ChatMessage, newMessage, replaceFields } from '../threads/message'
import { storeThread } from '../threads/store'
import { activeThread, type Thread } from '../threads/thread'
import { callLocalLLM, callLocalLLMStream } from './client'
import { type ApiMessage, apiMessagesChatComDiretivas, construirApiMessagesChat } from './history'
import { updateStreamingBubble, updateTrackerLive } from './live'
import type { ModelRequest } from './request'
import { maybeGenerateResumo } from './summary'
import { answerFollowers, type Turn, takeTurn } from './turn'

export const stoppedEarly = () => t('Resposta interrompida antes de começar. Envie de novo quando quiser.')

/** Whether a beginning is worth more than the `old` reply in whose place it came. */
const outgrows = (text = '', old?: ChatMessage) => text.trim().length > (old?.content?.trim().length ?? 0)

/** What is stored of a message while a model writes it: a reply that was interrupted, or still the `old` one. */
const interrupted = (message: ChatMessage, old?: ChatMessage) => {
  if (outgrows(message.content, old)) {
    return { ...message, content: withRemark(message.content!, `*${t('Resposta interrompida.')}*`) }
  }
  return old ?? { ...message, content: stoppedEarly() }
}

/**
 * Has the model write into a message, and answers whether a reply came. One that broke off keeps what had arrived, and
 * says what happened; unless more had, the `old` reply comes back.
 */
const write = async (turn: Turn, history: ApiMessage[], message: ChatMessage, old?: ChatMessage) => {
  const { thread, request, signal } = turn
  turn.open(message, () => interrupted(message, old))
  void storeThread(thread)
  redraw()
  const arrived: Partial<ChatMessage> = { content: '' }
  let failure = ''
  try {
    const { sources, knowledge } = await callLocalLLMStream(history, request, {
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
    if (sources) arrived.sources = sources
    if (knowledge) arrived.knowledge = knowledge
    if (!arrived.content?.trim() && turn.stands()) {
      arrived.content = await callLocalLLM(history, request, signal)
      if (!arrived.content.trim()) {
        failure = t('A IA leu o arquivo, mas não retornou conteúdo. Tente pedir novamente ou selecione outro modelo.')
      }
    }
  } catch (error) {
    const { name, message: reason } = error as Error
    failure =
      name === 'AbortError'
        ? stoppedEarly()
        : t('Erro ao conectar: {erro}. Tente novamente.', { erro: reason.replace(/\.$/, '') })
  }
  if (!turn.stands()) return false
  turn.close(message)
  const text = arrived.content?.trim() ? arrived.content : ''
  if (old && failure && !outgrows(text, old)) {
    replaceFields(message, old)
    coopToast(failure)
  } else Object.assign(message, arrived, { content: text && failure ? withRemark(text, failure) : text || failure })
  // A newer copy of the thread may have come from elsewhere without it.
  if (!thread.messages.includes(message)) thread.messages.push(message)
  return !failure
}

/** Adds a sentence about a reply that gave none itself. */
const summarise = ({ request, message }: { request: ModelRequest; message: ChatMessage }) => {
  if (request.thread !== activeThread()) return
  const ask = (prompt: string) => callLocalLLM([{ role: 'user', content: prompt }], request)
  return maybeGenerateResumo(request.thread!, message, ask)
}
answerFollowers.add({ name: 'summary', order: 20, follow: summarise })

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
    const history = apiMessagesChatComDiretivas(thread, directive)
    thread.messages.push(message)
    if (!turn.request.model) {
      message.content = t(
        'Nenhum provedor ou modelo de IA configurado. Vá em Configurações e configure um provedor com modelos.',
      )
      return null
    }
    if (!(await write(turn, history, message))) return null
    addLog(thread, 'comment', 'Resposta recebida')
    return message
  })

/** Asks for another answer in the place of a reply, which comes back if the new one breaks off early. */
export const requestNewResponse = async (message: ChatMessage) => {
  if (state.isAiTyping) return coopToast(t('Aguarde a resposta da IA terminar para continuar.'))
  const thread = activeThread()
  const history = thread && construirApiMessagesChat(thread, thread.messages.slice(0, thread.messages.indexOf(message)))
  if (!history?.some(one => one.role === 'user') || services.coop?.coopGuestBloqueiaPrompt()) return
  await takeTurn(thread!, async turn => {
    const old = { ...message }
    const { mid, role, coopReplyTo, coopReplyColor } = message
    // The new answer is a later version of the old one.
    const changedTs = clockOf(message)
    replaceFields(message, { mid, role, content: '', changedTs, ...(coopReplyTo && { coopReplyTo, coopReplyColor }) })
    if (await write(turn, history, message, old)) {
      addLog(thread!, 'comment', 'Nova resposta gerada')
      void summarise({ request: turn.request, message })
    }
    return null
  })
}
