import { bodyErrorMessage } from '../../common/api-error'
import { chat } from '../../common/chat'
import type { Completion } from '../../common/completions'
import { delay, untilAborted } from '../../common/delay'
import { parseJson } from '../../common/json'
import { contentText, newCompletionBuilder } from '../../common/reply'
import { type CompletionRequest, newRequestFixes } from '../../common/request-fixes'
import type { BodySchema, Route, SentBody } from '../../common/route'
import { type SideJob, type SideJobResults, sideJob, sideJobPrompt, sideJobResult } from '../../common/side-jobs'
import { withoutThoughts } from '../../common/thoughts'
import { fetchRoute, offlineError } from '../account/call-service'
import { fbAuthAvailable } from '../account/firebase'
import { newIdleTimeout } from '../account/idle-timeout'
import { edition } from '../account/settings'
import { now } from '../kernel/clock'
import { translatedError } from '../kernel/language'
import { services } from '../kernel/services'
import { state } from '../kernel/state'
import { blockedServerError, findLocalModel } from '../models/local-server'
import { isVault } from '../threads/thread'
import { aiServerError, type RequestError } from './errors'
import type { ApiMessage } from './history'
import { aiLanguage } from './reply-language'
import type { ModelRequest } from './request'
import { cutOffError, errorInRecord, newReply, piecesOf, type Reply, readStream, type ServiceNote } from './stream'
import { withSystemPrompt } from './system-prompt'
import { handleRefusedPictures, withPictures, withVisionIfNeeded } from './vision'

/** Aborts replies and background work at sign-out. The requests of an agent end with its turn. */
let session = new AbortController()

export const stopRequests = () => {
  session.abort()
  session = new AbortController()
}

/** The person's own model server doesn't answer. */
export const unreachableError = (endereco: string) =>
  translatedError(
    'Não foi possível conectar ao servidor local ({endereco}). Verifique se está na mesma rede e se o Ollama está ligado.',
    { endereco },
  )

const postToLocalServer = async ({ thread, localUrl }: ModelRequest, body: object, signal: AbortSignal) => {
  if (!localUrl) {
    // With an account at the service, a cloud model is missing, not a local server.
    if (!isVault(thread) && fbAuthAvailable()) {
      if (!state.providersRegistroCarregado) throw offlineError()
      const none = translatedError('Sua conta não tem nenhuma IA para usar agora. Fale com quem administra o Velmora.')
      throw Object.assign(none, { status: 403 })
    }
    throw translatedError('Servidor local não configurado. Defina o endereço em Configurações → Servidor local.')
  }
  return fetch(`${localUrl}/v1/chat/completions`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
    signal,
  }).catch(error => {
    if (signal.aborted) throw error
    throw blockedServerError(localUrl) ?? unreachableError(localUrl)
  })
}

/** Throws if the person has signed out or made the thread private since the request was fixed. */
const assertMaySend = ({ thread, epoch }: ModelRequest) => {
  if (epoch !== state.featuresEpoch) throw new DOMException('Another account is signed in', 'AbortError')
  if (isVault(thread)) {
    throw translatedError('Esta thread é privada (Modo Cofre), e nada dela vai para a nuvem.')
  }
}

const checkedResponse = async (response: Response, { epoch }: ModelRequest) => {
  if (response.ok) return response
  throw await aiServerError(response.status, await response.text().catch(() => ''), epoch)
}

/**
 * Asks the person's own model server. If that refuses a field, the request is sent again in another form; if it no longer has the
 * model, to another one (`hasChanged`).
 */
export const askLocalServer = async (
  body: CompletionRequest,
  request: ModelRequest,
  signal: AbortSignal,
  hasChanged = false,
): Promise<Response> => {
  body.model = await findLocalModel(request.localUrl, request.model, signal, hasChanged)
  const fixes = newRequestFixes(body, `${request.localUrl} ${body.model}`)
  for (;;) {
    const response = await postToLocalServer(request, body, signal)
    if (response.ok) fixes.learn()
    if (response.status === 404 && !hasChanged) return askLocalServer(body, request, signal, true)
    if (response.ok || !fixes.mend(response.status, bodyErrorMessage(await response.clone().text())))
      return checkedResponse(response, request)
  }
}

/** Asks a cloud model through the service. Throws for a Vault thread, whatever is selected. */
export const askCloud = async <Body extends BodySchema>(
  route: Route<Body>,
  body: SentBody<Body>,
  request: ModelRequest,
  signal: AbortSignal,
) => checkedResponse(await fetchRoute(route, body, { signal, guard: () => assertMaySend(request) }), request)

/** Sends a conversation, with its pictures, to the person's own model server or to a cloud model. */
const ask = async (original: ModelRequest, history: ApiMessage[], stream: boolean, signal: AbortSignal) => {
  const { request, messages } = await withPictures(original, history)
  const { thread, provider, model, temperature, effort, tracker, search } = request
  if (request.channel === 'local') {
    const body = { model, stream, enable_thinking: (stream && tracker) || undefined, temperature, messages }
    return askLocalServer(body, request, signal)
  }
  // Where others read the answer too, it must not use the thread's knowledge base, which they can't read.
  const knowledgeThread = services.coop?.isReadByOthers(thread) ? null : thread
  const body = {
    stream,
    provider,
    model: model || undefined,
    temperature,
    effort,
    ...(stream && {
      tracker,
      search,
      threadId: knowledgeThread ? (knowledgeThread.bornId ?? knowledgeThread.id) : undefined,
      projectId: (thread && services.knowledge?.kbActiveProjectId(thread)) ?? undefined,
    }),
    messages,
  }
  return askCloud(chat, body, request, signal)
}

/** Repeats a request that failed because the desktop program's service had stopped, once that is running again. */
export const retryAfterRestart = async <Answer>(
  { channel }: ModelRequest,
  signal: AbortSignal,
  send: () => Promise<Answer>,
): Promise<Answer> => {
  const startedAt = Date.now()
  try {
    return await send()
  } catch (error) {
    if (!edition.isDesktop || channel === 'local' || signal.aborted) throw error
    if (!(await untilAborted(window.velmoraDesktop!.serviceCameBack(startedAt), signal))) throw error
    return send()
  }
}

/** What this device's own knowledge graph adds to a question for the local server. */
const localKnowledge = async ({ thread, channel }: ModelRequest, messages: ApiMessage[]): Promise<ApiMessage[]> => {
  const question = messages.findLast(message => message.role === 'user')?.content
  if (channel !== 'local' || !thread || !question || services.coop?.isReadByOthers(thread)) return []
  // If this fails, the model answers without it.
  const content = await services.knowledge?.consultarGrafoLocal(thread, question).catch(() => '')
  return content ? [{ role: 'system', content }] : []
}

export interface ReplyListener {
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
  { signal, onChunk, onReasoning, onRest }: ReplyListener,
): Promise<Reply> => {
  const reply = newReply()
  const idleTimeout = newIdleTimeout()
  let hasResponse = false
  const onData = () => {
    hasResponse = true
    // The person's own model server has no timeout, since it may think for minutes.
    if (request.channel === 'cloud') idleTimeout.restart()
  }
  try {
    const [system, ...rest] = withSystemPrompt(messages, request)
    const allMessages = [system, ...(await localKnowledge(request, messages)), ...rest]
    const stopSignal = AbortSignal.any([signal, session.signal, idleTimeout.signal])
    const onGrowth = (what: 'text' | 'reasoning') => {
      if (what === 'text') onChunk(reply.text)
      else onReasoning?.(reply.reasoning)
    }
    await retryAfterRestart(request, stopSignal, async () => {
      Object.assign(reply, newReply())
      // The timeout catches dead connections. With pictures it would be wrong, since their upload may take minutes.
      if (request.channel === 'cloud' && !allMessages.some(({ imageRefs }) => imageRefs)) idleTimeout.restart()
      const response = await ask(request, allMessages, true, stopSignal)
      onData()
      const onPicturesRefused = () => handleRefusedPictures(allMessages)
      await readStream(response.body!, reply, { onGrowth, onData, onRest, onPicturesRefused })
    })
  } catch (error) {
    if (idleTimeout.signal.aborted) throw hasResponse ? cutOffError() : offlineError()
    if (!signal.aborted || !reply.text.trim()) throw error
  } finally {
    idleTimeout.end()
  }
  return reply
}

/** Reads a response to its end, streamed or not. */
export const readCompletion = async ({ body }: Response, onPicturesRefused?: () => void): Promise<Completion> => {
  const builder = newCompletionBuilder(json => {
    const record = parseJson<ServiceNote>(json)
    if (record?.velmora_unseen) onPicturesRefused?.()
    return record
  })
  for await (const piece of piecesOf(body!)) if (builder.add(piece)) break
  const { completion, complaint } = builder.end()
  if (complaint) throw errorInRecord(complaint)
  return completion ?? {}
}

/** Asks with exactly these messages, without a system prompt, and resolves to the whole answer. */
export const askPlainly = async (messages: ApiMessage[], request: ModelRequest, signal: AbortSignal) => {
  const stopSignal = AbortSignal.any([signal, session.signal])
  const { choices } = await retryAfterRestart(request, stopSignal, async () =>
    readCompletion(await ask(request, messages, false, stopSignal)),
  )
  return withoutThoughts(contentText(choices?.[0]?.message?.content))
}

/** Resolves to a whole reply, such as a plan. */
export const callLocalLLM = (messages: ApiMessage[], request: ModelRequest, signal = session.signal): Promise<string> =>
  askPlainly(withSystemPrompt(messages, request), request, signal)

/** Today's date in the person's time zone, as 2026-12-31. That is how Swedish writes it. */
const localDate = () => new Date(now()).toLocaleDateString('sv-SE')

/** How often background work waits for an API that limits requests per minute, and for how many seconds at most. */
const MAX_DELAYS = 5
const MAX_DELAY_SECONDS = 100

const retryWhenLimited = async <Answer>(signal: AbortSignal, ask: () => Promise<Answer>, triesLeft = MAX_DELAYS) => {
  try {
    return await ask()
  } catch (error) {
    const { after } = error as RequestError
    if (!after || after > MAX_DELAY_SECONDS || !triesLeft) throw error
    await delay(after * 1000, signal)
    return retryWhenLimited(signal, ask, triesLeft - 1)
  }
}

/** Has a model do background work for a conversation, such as a title. For cloud models, the service writes the prompt. */
export const runSideJob = async <Job extends SideJob['job']>(
  aside: Extract<SideJob, { job: Job }>,
  request: ModelRequest,
  signal = session.signal,
): Promise<SideJobResults[Job]> => {
  const language = aiLanguage()
  if (request.channel === 'local') {
    const question = sideJobPrompt(aside, language)
    return sideJobResult(aside.job, await callLocalLLM([{ role: 'user', content: question }], request, signal))
  }
  // Each prompt makes some background work free, but only at the same API.
  const { provider, model, temperature, effort } = withVisionIfNeeded(request)
  const forOthers = services.coop?.readersOf(request.thread) === 'others' || undefined
  const settings = { provider, model: model || undefined, temperature, effort, language }
  const body = { ...settings, today: localDate(), forOthers, aside }
  const stopSignal = AbortSignal.any([signal, session.signal])
  const ask = async () => (await askCloud(sideJob, body, request, stopSignal)).json()
  const { done } = await retryWhenLimited(stopSignal, () => retryAfterRestart(request, stopSignal, ask))
  return done
}
