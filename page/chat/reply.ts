import { now } from '../kernel/clock'
import { t, translatedError } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { newTable, type Row } from '../kernel/table'
import { changeTimeOf } from '../threads/changes'
import { type ChatMessage, hasFailed, incompleteFields, isPrompt, newAnswer, replaceFields } from '../threads/message'
import { activeThread, addLog, type Thread } from '../threads/thread'
import { callLocalLLM, callLocalLLMStream, runSideJob } from './client'
import { cutFailure, lastingFailure, type RequestError, readableError } from './errors'
import { updateStreamingBubble, updateTrackerLive } from './growing-text'
import {
  type ApiMessage,
  apiMessagesChatComDiretivas,
  askWithShorterHistory,
  construirApiMessagesChat,
} from './history'
import { holdScroll, scrollToMessage, settleScroll } from './message-lists'
import { progressLine } from './progress'
import type { Prompt } from './prompt'
import type { ModelRequest } from './request'
import { showStatus } from './status'
import { maybeGenerateResumo } from './summary'
import { answerFollowUps, type Turn, takeTurn } from './turn'

const throwReadable = (error: Error): never => {
  throw readableError(error)
}

/** Throws what people read when the second try after an empty reply has failed. */
const throwRetryFailure = (error: Error): never => {
  if (error.name === 'AbortError' || lastingFailure(error)) return throwReadable(error)
  const erro = (error as RequestError).words ?? error.message
  throw translatedError('A IA leu o arquivo, mas a continuação falhou: {erro}', { erro })
}

/**
 * Returns the conversation for a request. It contains the documents' texts unless the request draws on the knowledge bases, which
 * only a streamed one does.
 */
type History = (forAgent: boolean, drawsOnBases?: boolean) => ApiMessage[]

/** Streams a model's reply into a message, below the text that the message already has. */
const streamReply = async (turn: Turn, history: History, message: ChatMessage): Promise<Partial<ChatMessage>> => {
  const { request, signal } = turn
  const { content: existingText = '' } = message
  const fields: Partial<ChatMessage> = {}
  let hidePause = () => {}
  const callbacks = {
    signal,
    onRest(seconds: number) {
      hidePause()
      const text = t('A API deste modelo pede uma pausa. A resposta vem em seguida.')
      const view = () => progressLine({ icon: 'hourglass', text, began, eta: seconds })
      const began = Date.now()
      hidePause = showStatus({ thread: turn.thread, view })
      setTimeout(hidePause, seconds * 1000)
    },
    onChunk(text: string) {
      if (!turn.isCurrent()) return
      updateStreamingBubble(message, existingText + text)
      turn.saveSoon()
    },
    onReasoning(reasoning: string) {
      if (!turn.isCurrent()) return
      fields.reasoning = reasoning
      updateTrackerLive(message, reasoning)
      turn.saveSoon()
    },
  }
  const { text, sources, knowledge, cut } = await askWithShorterHistory(request, history(false), shorter =>
    callLocalLLMStream(shorter, request, callbacks),
  )
    .catch(throwReadable)
    .finally(() => hidePause())
  fields.content = existingText + text
  const isEmpty = !text.trim()
  if (isEmpty && cut === 'content_filter') throw cutFailure(cut)
  if (!isEmpty && cut) Object.assign(fields, incompleteFields(cutFailure(cut)))
  if (!isEmpty && sources) fields.sources = sources
  if (!isEmpty && knowledge) fields.knowledge = knowledge
  // The second try is made without searches, so its text isn't based on what they found for the first one.
  if (isEmpty && turn.isCurrent()) {
    const retriedText = await askWithShorterHistory(request, history(false, false), shorter =>
      callLocalLLM(shorter, request, signal),
    ).catch(throwRetryFailure)
    fields.content = existingText + retriedText
    if (!retriedText.trim()) {
      throw translatedError(
        'A IA leu o arquivo, mas não retornou conteúdo. Tente pedir novamente ou selecione outro modelo.',
      )
    }
  }
  return fields
}

/** Has the model write a message, or the agent if the thread has one, and resolves to whether the message is complete. */
export const writeReply = (turn: Turn, history: History, message: ChatMessage, old?: ChatMessage) =>
  turn.write(
    message,
    async () => {
      const agent = await services.agent?.agentFor(turn)
      return agent ? agent(turn, history(true), message) : streamReply(turn, history, message)
    },
    old,
  )

/** Adds a summary of one sentence to a reply that has none. */
const summarise = ({ request, message }: { request: ModelRequest; message: ChatMessage }) => {
  if (request.thread !== activeThread()) return
  const ask = async (asked: string, reply: string) => {
    const answer = await runSideJob({ job: 'sentence', asked, reply }, request)
    // The sentence is inserted above the reply's buttons, which must not move while the pointer is on them.
    while (document.querySelector('.bubble-actions:hover')) {
      await new Promise(done => addEventListener('pointerover', done, { once: true }))
    }
    holdScroll(request.thread!)
    return answer
  }
  return maybeGenerateResumo(request.thread!, message, ask).then(() => redraw(() => settleScroll(request.thread!)))
}
answerFollowUps.add({ name: 'summary', order: 20, follow: summarise })

const whyNoModel = (provider: string) => {
  const { label, modelsRefreshError, modelsRefreshValues } = state.llmProviders?.find(({ id }) => id === provider) ?? {}
  return modelsRefreshError
    ? translatedError(`${label}: {erro}`, { erro: { text: modelsRefreshError, values: modelsRefreshValues } })
    : translatedError(
        'Nenhum provedor ou modelo de IA configurado. Vá em Configurações e configure um provedor com modelos.',
      )
}

/** Requests in a model's reply, such as for a file. `fulfil` adds the result to the thread; if it does, the model continues. */
export const replyRequests = newTable<Row & { fulfil(turn: Turn, reply: ChatMessage): Promise<boolean> }>()

const fulfilRequests = async (turn: Turn, message: ChatMessage) => {
  for (const wish of replyRequests.rows) if (await wish.fulfil(turn, message)) return !turn.signal.aborted
  return false
}

/** Keeps a prompt that must reach nobody but the model from the web search, each time that it is answered. */
const limitSearch = ({ request }: Turn, before: ChatMessage[]) => {
  if (before.findLast(isPrompt)?.isUnsearched) request.search = false
}

/** Answers the last prompt of the turn's thread. The model goes on as long as its replies ask for something. */
const answerLastPrompt = async (turn: Turn) => {
  const { thread } = turn
  const { model, provider } = turn.request
  limitSearch(turn, thread.messages)
  for (;;) {
    const message = newAnswer()
    if (!model) {
      await turn.write(message, () => Promise.reject(whyNoModel(provider)))
      return null
    }
    const before = [...thread.messages]
    const history: History = (forAgent, drawsOnBases) =>
      apiMessagesChatComDiretivas(thread, forAgent, before, drawsOnBases)
    if (!(await writeReply(turn, history, message))) return null
    addLog(thread, 'comment', 'Resposta recebida')
    if (!(await fulfilRequests(turn, message))) return message
  }
}

/** Answers the last prompt of a thread, whichever one is open. */
export const requestAIResponse = ({ thread }: Prompt) => takeTurn(thread, answerLastPrompt)

/**
 * Replaces a reply by a new answer. If that breaks off early, the old one comes back. A failed or partial reply is requested with
 * the same `featureInstructions` as the first time.
 */
export const requestNewResponse = async (message: ChatMessage, thread: Thread) => {
  const isRetry = !!message.failure
  const answer = async (turn: Turn) => {
    const before = thread.messages.slice(0, thread.messages.indexOf(message))
    limitSearch(turn, before)
    const history: History = (forAgent, drawsOnBases = !forAgent) =>
      isRetry
        ? apiMessagesChatComDiretivas(thread, forAgent, before, drawsOnBases)
        : construirApiMessagesChat(thread, before, drawsOnBases)
    if (!construirApiMessagesChat(thread, before).some(one => one.role === 'user')) return null
    const old = hasFailed(message) ? undefined : { ...message }
    const { mid, role } = message
    // The new answer counts as a later version of the old one, so it starts with that one's time.
    const changedTs = changeTimeOf(message)
    replaceFields(message, { mid, role, content: '', ts: now(), changedTs })
    // The new answer begins where the old one did, often far above the button that the person has clicked.
    if (message !== thread.messages.at(-1)) redraw(() => scrollToMessage(thread, message))
    // The thread's summary would tell the model what the old answer said.
    else services.naming?.revertStaleSummary(thread)
    if (!(await writeReply(turn, history, message, old))) return null
    addLog(thread, 'comment', 'Nova resposta gerada')
    // "Desfazer" brings back a complete old answer, so nothing that only belongs to the new one may follow it.
    if (!isRetry) {
      void summarise({ request: turn.request, message })
      return null
    }
    if (message === thread.messages.at(-1) && (await fulfilRequests(turn, message))) return answerLastPrompt(turn)
    // `answerFollowUps` have not run for a failed or partial answer, so they run for the new one.
    return message
  }
  await takeTurn(thread, answer, undefined, message)
}
