import { isTooLong } from '../../common/completions'
import { CUT_MESSAGES, type CutReason } from '../../common/cut-reason'
import { delay } from '../../common/delay'
import { parseJson } from '../../common/json'
import type { ErrorBody } from '../../common/route'
import { refusalText } from '../account/call-service'
import { type Translatable, translatedError } from '../kernel/language'
import { services } from '../kernel/services'
import { state } from '../kernel/state'

/** A failed request. Its message is what people read. */
export type RequestError = Error & {
  words?: Translatable
  /** The chosen model is no longer in the account's list, or can't call tools. */
  code?: 'MODEL_CATALOG_STALE' | 'AGENT_SEM_SUPORTE_TOOLS'
  /** The HTTP status of the response. */
  status?: number
  /** Seconds after which the same may be asked again. */
  after?: number
  /** The service wasn't reached. */
  isOffline?: boolean
}

/** Why something failed: untranslated if the program wrote the text, so that it can be shown in any language. */
export const reasonOf = ({ words, message }: RequestError) => words ?? message

const STALE = 'MODEL_CATALOG_STALE'

/** The error for a refused request, by the response of the service or of a local server. */
const refusalIn = (status: number, body: string): RequestError => {
  const parsed = parseJson<Partial<ErrorBody> & { error?: { message?: string } }>(body)
  if (status === 409 && parsed?.error === STALE) {
    const stale = translatedError(
      'Este modelo não está mais disponível. Confira a seleção de IA antes de enviar novamente.',
    )
    return Object.assign(stale, { code: STALE } as const)
  }
  if (parsed?.error && refusalText(parsed))
    return Object.assign(translatedError(parsed.error, parsed.values), { after: parsed.after })
  // Local servers send `{ error: { message } }`.
  if (parsed?.error?.message) return new Error(String(parsed.error.message))
  return translatedError('Erro do servidor {n}: {texto}', { n: status, texto: body.slice(0, 200) })
}

/** When the window last began to close or to load another page. The person may still have stayed. */
let closingAt = Number.NEGATIVE_INFINITY
globalThis.addEventListener?.('beforeunload', () => {
  closingAt = performance.now()
})

/**
 * Wait for this before telling the person about a lost connection. A window that closes or reloads loses its connections before
 * it ends, in Firefox at once, and its answer is already stored as interrupted.
 */
export const waitIfClosing = async () => {
  await delay(300)
  await delay(closingAt + 15_000 - performance.now())
}

let recovery: Promise<void> | undefined

/** Reloads the list of models, once for all requests that failed over it. Never rejects: people see those requests' errors. */
const reloadCatalogue = () => {
  recovery ??= Promise.resolve(services.models?.invalidateUserFeatures())
    .catch(() => {})
    .then(() => {
      recovery = undefined
    })
  return recovery
}

/** The error for a refused request. If the model no longer exists, the list of models is reloaded before this resolves. */
export const aiServerError = async (status: number, body: string, epoch: number): Promise<RequestError> => {
  const error = Object.assign(refusalIn(status, body), { status })
  if (error.code === STALE && epoch === state.featuresEpoch) await reloadCatalogue()
  return error
}

export const stoppedError = () =>
  translatedError('Resposta interrompida antes de começar. Envie de novo quando quiser.')
export const stoppedText = () => stoppedError().message

/** The error of an answer that was cut off before the model had finished. */
export const cutFailure = (cut: CutReason) => translatedError(CUT_MESSAGES[cut])

/** The error as people read it, if trying again won't help: a missing permission, a limit, or a conversation that is too long. */
export const lastingFailure = (error: RequestError): RequestError | undefined => {
  if (error.status === 403 || error.status === 429) return error
  if (!isTooLong(error.message)) return
  return translatedError(
    'A conversa ficou longa demais para este modelo. Volte a um prompt anterior, comece outra thread ou escolha um modelo maior.',
  )
}

/** The error that is shown in place of a failed reply. */
export const readableError = (error: RequestError): RequestError => {
  if (error.name === 'AbortError') return stoppedError()
  const erro = error.words ?? error.message.replace(/\.$/, '')
  return lastingFailure(error) ?? translatedError('Erro ao conectar: {erro}. Tente novamente.', { erro })
}
