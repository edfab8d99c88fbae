import { now } from '../kernel/clock'
import { failure, t } from '../kernel/language'
import { redraw } from '../kernel/markup'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { newTable, type Row } from '../kernel/table'
import { clockOf } from '../threads/changes'
import { type ChatMessage, cutShort, hasFailed, newAnswer, replaceFields } from '../threads/message'
import { activeThread, addLog, type Thread } from '../threads/thread'
import { askAside, callLocalLLM, callLocalLLMStream } from './client'
import { cutFailure, explained, ownWords, type RequestError } from './errors'
import { type ApiMessage, apiMessagesChatComDiretivas, askWithLess, construirApiMessagesChat } from './history'
import { updateStreamingBubble, updateTrackerLive } from './live'
import { progressLine } from './progress'
import type { Prompt } from './prompt'
import type { ModelRequest } from './request'
import { goTo, settle, standStill } from './shown'
import { showStatus } from './status'
import { maybeGenerateResumo } from './summary'
import { answerFollowers, type Turn, takeTurn } from './turn'

const tellFailure = (error: Error): never => {
  throw explained(error)
}

/** The same of a reply that came empty, and was asked for once more. */
const tellFailureAgain = (error: Error): never => {
  if (error.name === 'AbortError' || ownWords(error)) return tellFailure(error)
  const erro = (error as RequestError).words ?? error.message
  throw failure('A IA leu o arquivo, mas a continuação falhou: {erro}', { erro })
}

/** Has the model write into a message as its words come, below what that says already. */
const listen = async (turn: Turn, history: ApiMessage[], message: ChatMessage): Promise<Partial<ChatMessage>> => {
  const { request, signal } = turn
  const { content: head = '' } = message
  const arrived: Partial<ChatMessage> = {}
  let goOn = () => {}
  const listening = {
    signal,
    onRest(seconds: number) {
      goOn()
      const text = t('A API deste modelo pede uma pausa. A resposta vem em seguida.')
      const view = () => progressLine({ icon: 'hourglass', text, began, eta: seconds })
      const began = Date.now()
      goOn = showStatus({ thread: turn.thread, view })
      setTimeout(goOn, seconds * 1000)
    },
    onChunk(text: string) {
      if (!turn.stands()) return
      updateStreamingBubble(message, head + text)
      turn.grew()
    },
    onReasoning(reasoning: string) {
      if (!turn.stands()) return
      arrived.reasoning = reasoning
      updateTrackerLive(message, reasoning)
      turn.grew()
    },
  }
  const { text, sources, knowledge, cut } = await askWithLess(request, history, shorter =>
    callLocalLLMStream(shorter, request, listening),
  )
    .catch(tellFailure)
    .finally(() => goOn())
  arrived.content = head + text
  const isEmpty = !text.trim()
  if (isEmpty && cut === 'content_filter') throw cutFailure(cut)
  if (!isEmpty && cut) Object.assign(arrived, cutShort(cutFailure(cut)))
  if (sources) arrived.sources = sources
  if (knowledge) arrived.knowledge = knowledge
  if (isEmpty && turn.stands()) {
    const whole = await askWithLess(request, history, shorter => callLocalLLM(shorter, request, signal)).catch(
      tellFailureAgain,
    )
    arrived.content = head + whole
    if (!whole.trim()) {
      throw failure('A IA leu o arquivo, mas não retornou conteúdo. Tente pedir novamente ou selecione outro modelo.')
    }
  }
  return arrived
}

/**
 * Has a message written by the model, or by the agent where that has the thread's answers, and tells whether it is finished.
 * Who writes shows only then, and decides the `history`: no base tells the agent what the documents say.
 */
export const write = (
  turn: Turn,
  history: (forAgent: boolean) => ApiMessage[],
  message: ChatMessage,
  old?: ChatMessage,
) =>
  turn.write(
    message,
    async () => {
      const agent = await services.agent?.workFor(turn)
      return (agent ?? listen)(turn, history(!!agent), message)
    },
    old,
  )

/** Adds a sentence about a reply that gave none itself. */
const summarise = ({ request, message }: { request: ModelRequest; message: ChatMessage }) => {
  if (request.thread !== activeThread()) return
  const ask = async (asked: string, reply: string) => {
    const answer = await askAside({ job: 'sentence', asked, reply }, request)
    // The sentence comes between the reply and its buttons, neither of which may slip away from somebody who is there.
    while (document.querySelector('.bubble-actions:hover')) {
      await new Promise(done => addEventListener('pointerover', done, { once: true }))
    }
    standStill(request.thread!)
    return answer
  }
  return maybeGenerateResumo(request.thread!, message, ask).then(() => redraw(() => settle(request.thread!)))
}
answerFollowers.add({ name: 'summary', order: 20, follow: summarise })

const whyNoModel = (provider: string) => {
  const { label, modelsRefreshError, modelsRefreshValues } = state.llmProviders?.find(({ id }) => id === provider) ?? {}
  return modelsRefreshError
    ? failure(`${label}: {erro}`, { erro: { text: modelsRefreshError, values: modelsRefreshValues } })
    : failure('Nenhum provedor ou modelo de IA configurado. Vá em Configurações e configure um provedor com modelos.')
}

/** What a reply asks of the program. Whoever puts it into the thread answers true, and the model goes on from there. */
export const replyWishes = newTable<Row & { fulfil(turn: Turn, reply: ChatMessage): Promise<boolean> }>()

const fulfilled = async (turn: Turn, message: ChatMessage) => {
  for (const wish of replyWishes.rows) if (await wish.fulfil(turn, message)) return !turn.signal.aborted
  return false
}

/** Has the thread's last prompt answered, whatever the person looks at meanwhile. `directive` is for this one reply. */
export const requestAIResponse = ({ thread, isUnsearched }: Prompt, directive?: string) =>
  takeTurn(thread, async turn => {
    const { model, provider } = turn.request
    if (isUnsearched) turn.request.search = false
    for (;;) {
      const message = newAnswer()
      if (!model) {
        await turn.write(message, () => Promise.reject(whyNoModel(provider)))
        return null
      }
      const before = [...thread.messages]
      const history = (forAgent: boolean) => apiMessagesChatComDiretivas(thread, directive, forAgent, before)
      if (!(await write(turn, history, message))) return null
      addLog(thread, 'comment', 'Resposta recebida')
      if (!(await fulfilled(turn, message))) return message
    }
  })

/**
 * Asks for another answer in the place of a reply, which comes back if the new one breaks off early. A reply that never came
 * is asked for as it was the first time.
 */
export const requestNewResponse = async (message: ChatMessage, thread: Thread) => {
  const repeats = hasFailed(message)
  const answer = async (turn: Turn) => {
    const before = thread.messages.slice(0, thread.messages.indexOf(message))
    const history = (forAgent: boolean) =>
      repeats
        ? apiMessagesChatComDiretivas(thread, '', forAgent, before)
        : construirApiMessagesChat(thread, before, !forAgent)
    if (!construirApiMessagesChat(thread, before).some(one => one.role === 'user')) return null
    const old = repeats ? undefined : { ...message }
    const { mid, role } = message
    // The new answer is a later version of the old one.
    const changedTs = clockOf(message)
    replaceFields(message, { mid, role, content: '', ts: now(), changedTs })
    // It begins where the old one did: often far above its end, where the person asked for it.
    if (message !== thread.messages.at(-1)) redraw(() => goTo(thread, message))
    if (!(await write(turn, history, message, old))) return null
    addLog(thread, 'comment', 'Nova resposta gerada')
    // An answer that broke off had no followers: they follow this one.
    if (repeats || old?.failure) return message
    void summarise({ request: turn.request, message })
    return null
  }
  await takeTurn(thread, answer, undefined, message)
}
