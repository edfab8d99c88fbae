import { t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { coopToast } from '../kernel/notice'
import { services } from '../kernel/services'
import { accountState, state } from '../kernel/state'
import { autoTagThread } from '../threads/auto-tags'
import { clockOf } from '../threads/changes'
import { enforceThreadChannel } from '../threads/kind'
import { addLog } from '../threads/log'
import { type ChatMessage, newMessage } from '../threads/message'
import { saveThread, storeThread } from '../threads/store'
import { activeThread, getThreadKind, type Thread } from '../threads/thread'
import { callLocalLLM, callLocalLLMStream, stopRequests } from './client'
import { withRemark } from './content-fences'
import { maybeGenerateResumo } from './content-summary'
import { type ApiMessage, apiMessagesChatComDiretivas, construirApiMessagesChat } from './history'
import { hideTypingIndicator, showTypingIndicator, startReadingScroll, stopReadingScroll } from './list'
import { updateStreamingBubble, updateTrackerLive } from './live'
import { fixRequest, type ModelRequest } from './request'

declare module '../kernel/state' {
  interface State {
    /** A request waits to hear whether its thread's channel is open. No other one begins. */
    isCheckingChannel: boolean
  }
}
accountState(() => ({ isCheckingChannel: false }))

/** The reply that this window is writing. Work that wakes up and finds another one here was left behind by a logout. */
let running: { thread: Thread; abort: AbortController; saving?: ReturnType<typeof setTimeout> } | null = null

/** Stops the reply that runs, or only that of one thread; what has arrived stays. */
export const abortAIStream = (thread = running?.thread) => {
  if (running?.thread === thread) running?.abort.abort()
}

/** Ends everything for a logout. The reply stays in its thread as one that was interrupted. */
export const stopEverything = () => {
  stopRequests()
  hideTypingIndicator()
  stopReadingScroll()
  if (!running) return
  clearTimeout(running.saving)
  void saveThread(running.thread)
  running = null
}

const stoppedEarly = () => t('Resposta interrompida antes de começar. Envie de novo quando quiser.')

/** Whether a beginning is worth more than the `old` reply in whose place it came. */
const outgrows = (text = '', old?: ChatMessage) => text.trim().length > (old?.content?.trim().length ?? 0)

/**
 * Marks a message as one that is being written. Every copy of it that is stored meanwhile says that the reply was
 * interrupted, or is still the `old` one: a window that closes before the end can't say it any more. The marks are
 * never stored.
 */
const open = (message: ChatMessage, old?: ChatMessage) => {
  const interrupted = () => {
    if (outgrows(message.content, old)) {
      return { ...message, content: withRemark(message.content!, `*${t('Resposta interrompida.')}*`) }
    }
    return old ?? { ...message, content: stoppedEarly() }
  }
  Object.defineProperties(message, {
    isStreaming: { value: true, configurable: true },
    toJSON: { value: interrupted, configurable: true },
  })
}

const close = (message: ChatMessage) => {
  delete message.isStreaming
  delete message.toJSON
}

const replaceFields = (message: ChatMessage, fields: Partial<ChatMessage>) => {
  for (const field of Object.keys(message)) delete message[field]
  Object.assign(message, fields)
}

/** How often a growing reply is written to the device, in ms. */
const SAVE_EVERY = 1000

/**
 * Has the model write into a message, and answers whether a reply came. One that broke off keeps what had arrived, and
 * says what happened; unless more had, the `old` reply comes back. Null when the account has gone meanwhile.
 */
const write = async (request: ModelRequest, history: ApiMessage[], message: ChatMessage, old?: ChatMessage) => {
  const thread = request.thread!
  const mine: typeof running = { thread, abort: new AbortController() }
  running = mine
  open(message, old)
  let saved = 0
  const grown = () => {
    mine.saving ??= setTimeout(
      () => {
        mine.saving = undefined
        saved = Date.now()
        void storeThread(thread)
      },
      saved + SAVE_EVERY - Date.now(),
    )
  }
  const { signal } = mine.abort
  const arrived: Partial<ChatMessage> = { content: '' }
  let failure = ''
  try {
    const { sources, knowledge } = await callLocalLLMStream(history, request, {
      signal,
      onChunk(text) {
        if (running !== mine) return
        message.content = arrived.content = text
        updateStreamingBubble(message, text)
        grown()
      },
      onReasoning(reasoning) {
        if (running !== mine) return
        message.reasoning = arrived.reasoning = reasoning
        updateTrackerLive(message, reasoning)
        grown()
      },
    })
    if (sources) arrived.sources = sources
    if (knowledge) arrived.knowledge = knowledge
    if (!arrived.content?.trim() && running === mine) {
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
  if (running !== mine) return null
  clearTimeout(mine.saving)
  running = null
  close(message)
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
const summarise = (request: ModelRequest, message: ChatMessage) => {
  if (request.thread !== activeThread()) return
  const ask = (prompt: string) => callLocalLLM([{ role: 'user', content: prompt }], request)
  void maybeGenerateResumo(request.thread!, message, ask)
}

/** Hands a finished reply to everything that follows one, and saves it in the thread that asked. */
const publicarRespostaChat = async (request: ModelRequest, message: ChatMessage) => {
  const thread = request.thread!
  if (services.coop?.coopIsActive(thread)) services.coop.coopPublishReply(thread, message)
  const asked = thread.messages.findLast(one => one.role === 'user')?.content
  autoTagThread(thread, asked ?? '', message.content, request.mode)
  addLog(thread, 'comment', 'Resposta recebida')
  await saveThread(thread)
  // Signed out, or deleted: nobody waits for the rest.
  if (!state.threads.includes(thread)) return
  void services.naming?.maybeUpdateThreadDescription(thread)
  summarise(request, message)
  services.naming?.maybeAtualizarResumoThread(thread)
}

/**
 * Takes the window's one place for a reply. The thread's channel is asked first, which may last some seconds. Null when
 * the place is taken, the channel is closed, or the thread has gone meanwhile.
 */
const begin = async (thread: Thread): Promise<ModelRequest | null> => {
  if (state.isAiTyping || state.isCheckingChannel) return null
  let request = fixRequest(thread)
  state.isCheckingChannel = true
  showTypingIndicator(thread)
  if (request.channel === 'local' && getThreadKind(thread) !== 'cofre' && !state.providersRegistroCarregado) {
    // The account's APIs come a moment after the page. What failed to load once is asked for again.
    await services.models?.loadUserFeatures()
    if (!state.providersRegistroCarregado) await services.models?.invalidateUserFeatures()
    request = fixRequest(thread)
  }
  const { ok } = await enforceThreadChannel(thread)
  state.isCheckingChannel = false
  hideTypingIndicator()
  if (!ok || !state.threads.includes(thread)) return null
  state.isAiTyping = true
  return request
}

const end = () => {
  state.isAiTyping = false
  stopReadingScroll()
  redraw()
}

export interface Asking {
  /** The participant of a room whose prompt is answered. */
  requester?: string
  /** An instruction for this one reply. */
  directive?: string
  /** The prompt was a chosen suggestion: more of them follow the reply. */
  insight?: boolean
}

/** Has the thread's last prompt answered, whatever the person looks at meanwhile. */
export const requestAIResponse = async (thread: Thread, { requester, directive, insight }: Asking = {}) => {
  const request = await begin(thread)
  if (!request) return services.coop?.coopReleaseTurn()
  const message = newMessage({ role: 'ai', content: '', ts: Date.now() })
  const person = requester && services.coop?.coopParticipants().find(one => one.id === requester)
  if (person) Object.assign(message, { coopReplyTo: person.id, coopReplyColor: person.color })
  let left = false
  try {
    const history = apiMessagesChatComDiretivas(thread, directive)
    thread.messages.push(message)
    if (!request.model) {
      message.content = t(
        'Nenhum provedor ou modelo de IA configurado. Vá em Configurações e configure um provedor com modelos.',
      )
      return void saveThread(thread)
    }
    const writing = write(request, history, message)
    void storeThread(thread)
    startReadingScroll(message)
    redraw()
    const came = await writing
    left = came === null
    if (came) await publicarRespostaChat(request, message)
    else if (!left) void saveThread(thread)
  } finally {
    if (!left) {
      end()
      services.coop?.coopReleaseTurn()
      if (insight) setTimeout(() => void services.naming?.generateInsights(thread), 400)
    }
  }
}

/** Asks for another answer in the place of a reply, which comes back if the new one breaks off early. */
export const requestNewResponse = async (message: ChatMessage) => {
  const thread = activeThread()
  const history = thread && construirApiMessagesChat(thread, thread.messages.slice(0, thread.messages.indexOf(message)))
  if (!history?.some(one => one.role === 'user') || services.coop?.coopGuestBloqueiaPrompt()) return
  const request = await begin(thread!)
  if (!request) return
  const old = { ...message }
  const { mid, role, coopReplyTo, coopReplyColor } = message
  // The new answer is a later version of the old one.
  const changedTs = clockOf(message)
  replaceFields(message, { mid, role, content: '', changedTs, ...(coopReplyTo && { coopReplyTo, coopReplyColor }) })
  const writing = write(request, history, message, old)
  redraw()
  const came = await writing
  if (came === null) return
  if (came) {
    addLog(thread!, 'comment', 'Nova resposta gerada')
    summarise(request, message)
  }
  void saveThread(thread!)
  end()
}
