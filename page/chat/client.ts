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

/** Ends every request of the signed-in account. */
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
    // An account at the service gets its models there, and only the service knows which.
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

/** Since the request was fixed, the person may have signed out or made the thread private. */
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

/** Asks the person's own model server, in whichever form that takes the request. */
export const askOwnServer = async (body: Body, request: ModelRequest, signal: AbortSignal) => {
  const forms = newForms(body, `${request.localUrl} ${body.model}`)
  for (;;) {
    const answer = await askLocalServer(request, body, signal)
    if (answer.ok) forms.keep()
    if (answer.ok || !forms.mend(answer.status, complaintIn(await answer.clone().text())))
      return accepted(answer, request)
  }
}

/** Asks the service for what a model makes of a thread. Nothing of a Vault thread leaves here, whatever is selected. */
export const askCloud = async <Body extends Form>(
  route: Route<Body>,
  body: Given<Body>,
  request: ModelRequest,
  signal: AbortSignal,
) => accepted(await fetchRoute(route, body, { signal, guard: () => mayLeave(request) }), request)

/**
 * Sends a conversation to a model. Nothing of a thread reaches one by any other way, and nothing of a Vault thread
 * leaves for the cloud here, whatever is selected or shows on the screen.
 */
const ask = async (wanted: ModelRequest, history: ApiMessage[], stream: boolean, signal: AbortSignal) => {
  const { request, messages } = await withPictures(wanted, history)
  const { thread, provider, model, temperature, effort, tracker, search } = request
  if (request.channel === 'local') {
    const body = { model, stream, enable_thinking: (stream && tracker) || undefined, temperature, messages }
    return askOwnServer(body, request, signal)
  }
  // An answer draws on no base that one of its readers can't read.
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

/**
 * The desktop starts its machine's service again when that has ended. What a model was asked through it, and could not answer
 * any more, is then asked once more.
 */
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
  // The answer is worth having without it.
  const content = await services.knowledge?.consultarGrafoLocal(thread, question).catch(() => '')
  return content ? [{ role: 'system', content }] : []
}

export interface Listening {
  /** Stops the reply. What has arrived then counts as the whole of it. */
  signal: AbortSignal
  /** Called with all that has arrived so far. */
  onChunk(text: string): void
  onReasoning?(reasoning: string): void
  /** The API takes no requests for so many seconds, and the answer comes after them. */
  onRest?(seconds: number): void
}

/** Fetches a reply piece by piece. Stopped before any text, it fails with an error named "AbortError". */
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
    // A model server of one's own may think for minutes.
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
      // Pictures may be on their way for minutes. Without any, a request that nobody answers went into a dead connection.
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

/** An answer once it is all there, be it streamed or not. */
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

/** Asks with these messages alone, and waits for the whole answer. */
export const askPlainly = async (messages: ApiMessage[], request: ModelRequest, signal: AbortSignal) => {
  const end = AbortSignal.any([signal, session.signal])
  const { choices } = await onceMore(request, end, async () => wholeIn(await ask(request, messages, false, end)))
  return withoutThoughts(wordsIn(choices?.[0]?.message?.content))
}

/** Asks for one whole reply, such as a plan. */
export const callLocalLLM = (messages: ApiMessage[], request: ModelRequest, signal = session.signal): Promise<string> =>
  askPlainly(framed(messages, request), request, signal)

/** Swedish writes a day as 2026-12-31. */
const dayHere = () => new Date(now()).toLocaleDateString('sv-SE')

/** How often a job makes way for prompts where their API takes only so many requests a minute, and for how many seconds. */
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

/** Has a model do what goes along with a conversation, unasked. In the cloud, the service puts the question. */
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
  // It is free beside prompts to the same API.
  const { provider, model, temperature, effort } = asPrompts(request)
  const forOthers = services.coop?.readersOf(request.thread) === 'others' || undefined
  const asked = { provider, model: model || undefined, temperature, effort, language }
  const body = { ...asked, today: dayHere(), forOthers, aside }
  const end = AbortSignal.any([signal, session.signal])
  const ask = async () => (await askCloud(asideRoute, body, request, end)).json()
  const { done } = await givingWay(end, () => onceMore(request, end, ask))
  return done
}
