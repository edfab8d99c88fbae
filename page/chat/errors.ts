import { isTooLong } from '../../common/completions'
import { CUT_WORDS, type Cut } from '../../common/cut'
import { parsed } from '../../common/json'
import { pause } from '../../common/pause'
import type { Refused } from '../../common/route'
import { refusalText } from '../account/ask'
import { failure, type Said } from '../kernel/language'
import { services } from '../kernel/services'
import { state } from '../kernel/state'

/** A failed request. Its message is what people read. */
export type RequestError = Error & {
  words?: Said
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
  const read = parsed<Partial<Refused> & { error?: { message?: string } }>(body)
  if (status === 409 && read?.error === STALE) {
    const stale = failure('Este modelo não está mais disponível. Confira a seleção de IA antes de enviar novamente.')
    return Object.assign(stale, { code: STALE } as const)
  }
  if (read?.error && refusalText(read)) return Object.assign(failure(read.error, read.values), { after: read.after })
  // Local servers send `{ error: { message } }`.
  if (read?.error?.message) return new Error(String(read.error.message))
  return failure('Erro do servidor {n}: {texto}', { n: status, texto: body.slice(0, 200) })
}

/** When the window last began to close or to load another page. The person may still have stayed. */
let leaving = Number.NEGATIVE_INFINITY
globalThis.addEventListener?.('beforeunload', () => {
  leaving = performance.now()
})

/**
 * Wait for this before telling the person about a lost connection. A window that closes or reloads loses its connections before
 * it ends, in Firefox at once, and its answer is already stored as interrupted.
 */
export const unlessClosing = async () => {
  await pause(300)
  await pause(leaving + 15_000 - performance.now())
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

export const stopped = () => failure('Resposta interrompida antes de começar. Envie de novo quando quiser.')
export const stoppedEarly = () => stopped().message

/** The error of an answer that was cut off before the model had finished. */
export const cutFailure = (cut: Cut) => failure(CUT_WORDS[cut])

/** The error as people read it, if trying again won't help: a missing permission, a limit, or a conversation that is too long. */
export const ownWords = (error: RequestError): RequestError | undefined => {
  if (error.status === 403 || error.status === 429) return error
  if (!isTooLong(error.message)) return
  return failure(
    'A conversa ficou longa demais para este modelo. Volte a um prompt anterior, comece outra thread ou escolha um modelo maior.',
  )
}

/** The error that is shown in place of a failed reply. */
export const explained = (error: RequestError): RequestError => {
  if (error.name === 'AbortError') return stopped()
  const erro = error.words ?? error.message.replace(/\.$/, '')
  return ownWords(error) ?? failure('Erro ao conectar: {erro}. Tente novamente.', { erro })
}
