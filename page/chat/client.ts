import { type Aside, askAside as asideRoute, type Done, doneIn, questionOf } from '../../common/asides'
import { chat } from '../../common/chat'
import { complaintIn } from '../../common/complaint'
import type { Completion } from '../../common/completions'
import { type Body, newForms } from '../../common/forms'
import { parsed } from '../../common/json'
import { orStopped, pause } from '../../common/pause'
import { newWhole, wordsIn } from '../../common/reply'
import type { Form, Given, Route } from '../../common/route'
import { withoutThoughts } from '../../common/thoughts'
import { fetchRoute, offline } from '../account/ask'
import { fbAuthAvailable } from '../account/hosted'
import { edition } from '../account/settings'
import { newSilence } from '../account/silence'
import { now } from '../kernel/clock'
import { failure } from '../kernel/language'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { keptFrom } from '../models/local-server'
import { isVault } from '../threads/thread'
import { aiServerError, type RequestError } from './errors'
import type { ApiMessage } from './history'
import { aiLanguage } from './reply-language'
import type { ModelRequest } from './request'
import { complaintOf, cutOff, type Note, newReply, piecesOf, type Reply, readStream } from './stream'
import { framed } from './system-prompt'
import { asPrompts, notTaken, withPictures } from './vision'

/** Aborts all requests of the signed-in account. */
let session = new AbortController()

export const stopRequests = () => {
  session.abort()
  session = new AbortController()
}

/** The person's own model server doesn't answer. */
export const unreachable = (endereco: string) =>
  failure(
    'Não foi possível conectar ao servidor local ({endereco}). Verifique se está na mesma rede e se o Ollama está ligado.',
    { endereco },
  )

const askLocalServer = async ({ thread, localUrl }: ModelRequest, body: object, signal: AbortSignal) => {
  if (!localUrl) {
    // With an account at the service, a cloud model is missing, not a local server.
    if (!isVault(thread) && fbAuthAvailable()) {
      if (!state.providersRegistroCarregado) throw offline()
      const none = failure('Sua conta não tem nenhuma IA para usar agora. Fale com quem administra o Velmora.')
      throw Object.assign(none, { status: 403 })
    }
    throw failure('Servidor local não configurado. Defina o endereço em Configurações → Servidor local.')
  }
  return fetch(`${localUrl}/v1/chat/completions`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
    signal,
  }).catch(error => {
    if (signal.aborted) throw error
    throw keptFrom(localUrl) ?? unreachable(localUrl)
  })
}

/** Throws if the person has signed out or made the thread private since the request was fixed. */
const mayLeave = ({ thread, epoch }: ModelRequest) => {
  if (epoch !== state.featuresEpoch) throw new DOMException('Another account is signed in', 'AbortError')
  if (isVault(thread)) {
    throw failure('Esta thread é privada (Modo Cofre), e nada dela vai para a nuvem.')
  }
}

const accepted = async (answer: Response, { epoch }: ModelRequest) => {
  if (answer.ok) return answer
  throw await aiServerError(answer.status, await answer.text().catch(() => ''), epoch)
}

/** Asks the person's own model server. If that refuses a field, the request is sent again in another form. */
export const askOwnServer = async (body: Body, request: ModelRequest, signal: AbortSignal) => {
  const forms = newForms(body, `${request.localUrl} ${body.model}`)
  for (;;) {
    const answer = await askLocalServer(request, body, signal)
    if (answer.ok) forms.keep()
    if (answer.ok || !forms.mend(answer.status, complaintIn(await answer.clone().text())))
      return accepted(answer, request)
  }
}

/** Asks a cloud model through the service. Throws for a Vault thread, whatever is selected. */
export const askCloud = async <Body extends Form>(
  route: Route<Body>,
  body: Given<Body>,
  request: ModelRequest,
  signal: AbortSignal,
) => accepted(await fetchRoute(route, body, { signal, guard: () => mayLeave(request) }), request)

/** Sends a conversation, with its pictures, to the person's own model server or to a cloud model. */
const ask = async (wanted: ModelRequest, history: ApiMessage[], stream: boolean, signal: AbortSignal) => {
  const { request, messages } = await withPictures(wanted, history)
  const { thread, provider, model, temperature, effort, tracker, search } = request
  if (request.channel === 'local') {
    const body = { model, stream, enable_thinking: (stream && tracker) || undefined, temperature, messages }
    return askOwnServer(body, request, signal)
  }
  // Where others read the answer too, it must not use the thread's knowledge base, which they can't read.
  const own = services.coop?.othersRead(thread) ? null : thread
  const body = {
    stream,
    provider,
    model: model || undefined,
    temperature,
    effort,
    ...(stream && {
      tracker,
      search,
      threadId: own ? (own.bornId ?? own.id) : undefined,
      projectId: (thread && services.knowledge?.kbActiveProjectId(thread)) ?? undefined,
    }),
    messages,
  }
  return askCloud(chat, body, request, signal)
}

/** Repeats a request that failed because the desktop program's service had stopped, once that is running again. */
export const onceMore = async <Answer>(
  { channel }: ModelRequest,
  signal: AbortSignal,
  asking: () => Promise<Answer>,
): Promise<Answer> => {
  const begin = Date.now()
  try {
    return await asking()
  } catch (error) {
    if (!edition.isDesktop || channel === 'local' || signal.aborted) throw error
    if (!(await orStopped(window.velmoraDesktop!.serviceCameBack(begin), signal))) throw error
    return asking()
  }
}

/** What this device's own knowledge graph adds to a question for the local server. */
const localKnowledge = async ({ thread, channel }: ModelRequest, messages: ApiMessage[]): Promise<ApiMessage[]> => {
  const question = messages.findLast(message => message.role === 'user')?.content
  if (channel !== 'local' || !thread || !question || services.coop?.othersRead(thread)) return []
  // If this fails, the model answers without it.
  const content = await services.knowledge?.consultarGrafoLocal(thread, question).catch(() => '')
  return content ? [{ role: 'system', content }] : []
}

export interface Listening {
  /** Stops the reply. The text that has arrived counts as complete then. */
  signal: AbortSignal
  /** Called with all that has arrived so far. */
  onChunk(text: string): void
  onReasoning?(reasoning: string): void
  /** Called when the API asks for a pause of so many seconds. The answer comes after that. */
  onRest?(seconds: number): void
}

/** Streams a reply, from a cloud model too. If it is stopped before any text, it rejects with an "AbortError". */
export const callLocalLLMStream = async (
  messages: ApiMessage[],
  request: ModelRequest,
  { signal, onChunk, onReasoning, onRest }: Listening,
): Promise<Reply> => {
  const reply = newReply()
  const silence = newSilence()
  let isHeard = false
  const alive = () => {
    isHeard = true
    // The person's own model server has no timeout, since it may think for minutes.
    if (request.channel === 'cloud') silence.heard()
  }
  try {
    const [system, ...rest] = framed(messages, request)
    const list = [system, ...(await localKnowledge(request, messages)), ...rest]
    const end = AbortSignal.any([signal, session.signal, silence.signal])
    const grew = (what: 'text' | 'reasoning') => {
      if (what === 'text') onChunk(reply.text)
      else onReasoning?.(reply.reasoning)
    }
    await onceMore(request, end, async () => {
      Object.assign(reply, newReply())
      // The timeout catches dead connections. With pictures it would be wrong, since their upload may take minutes.
      if (request.channel === 'cloud' && !list.some(({ imageRefs }) => imageRefs)) silence.heard()
      const answer = await ask(request, list, true, end)
      alive()
      const unseen = () => notTaken(list)
      await readStream(answer.body!, reply, { grew, heard: alive, rests: onRest, unseen })
    })
  } catch (error) {
    if (silence.signal.aborted) throw isHeard ? cutOff() : offline()
    if (!signal.aborted || !reply.text.trim()) throw error
  } finally {
    silence.end()
  }
  return reply
}

/** Reads a response to its end, streamed or not. */
export const wholeIn = async ({ body }: Response, unseen?: () => void): Promise<Completion> => {
  const whole = newWhole(json => {
    const record = parsed<Note>(json)
    if (record?.velmora_unseen) unseen?.()
    return record
  })
  for await (const piece of piecesOf(body!)) if (whole.add(piece)) break
  const { completion, complaint } = whole.end()
  if (complaint) throw complaintOf(complaint)
  return completion ?? {}
}

/** Asks with exactly these messages, without a system prompt, and resolves to the whole answer. */
export const askPlainly = async (messages: ApiMessage[], request: ModelRequest, signal: AbortSignal) => {
  const end = AbortSignal.any([signal, session.signal])
  const { choices } = await onceMore(request, end, async () => wholeIn(await ask(request, messages, false, end)))
  return withoutThoughts(wordsIn(choices?.[0]?.message?.content))
}

/** Resolves to a whole reply, such as a plan. */
export const callLocalLLM = (messages: ApiMessage[], request: ModelRequest, signal = session.signal): Promise<string> =>
  askPlainly(framed(messages, request), request, signal)

/** Swedish writes a day as 2026-12-31. */
const dayHere = () => new Date(now()).toLocaleDateString('sv-SE')

/** How often background work waits for an API that limits requests per minute, and for how many seconds at most. */
const MOST_DELAYS = 5
const LONGEST_DELAY = 100

const givingWay = async <Answer>(signal: AbortSignal, ask: () => Promise<Answer>, left = MOST_DELAYS) => {
  try {
    return await ask()
  } catch (error) {
    const { after } = error as RequestError
    if (!after || after > LONGEST_DELAY || !left) throw error
    await pause(after * 1000, signal)
    return givingWay(signal, ask, left - 1)
  }
}

/** Has a model do background work for a conversation, such as a title. For cloud models, the service writes the prompt. */
export const askAside = async <Job extends Aside['job']>(
  aside: Extract<Aside, { job: Job }>,
  request: ModelRequest,
  signal = session.signal,
): Promise<Done[Job]> => {
  const language = aiLanguage()
  if (request.channel === 'local') {
    const question = questionOf(aside, language)
    return doneIn(aside.job, await callLocalLLM([{ role: 'user', content: question }], request, signal))
  }
  // Background work is free if it uses the same API as the thread's prompts.
  const { provider, model, temperature, effort } = asPrompts(request)
  const forOthers = services.coop?.readersOf(request.thread) === 'others' || undefined
  const asked = { provider, model: model || undefined, temperature, effort, language }
  const body = { ...asked, today: dayHere(), forOthers, aside }
  const end = AbortSignal.any([signal, session.signal])
  const ask = async () => (await askCloud(asideRoute, body, request, end)).json()
  const { done } = await givingWay(end, () => onceMore(request, end, ask))
  return done
}
