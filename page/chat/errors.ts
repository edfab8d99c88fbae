import { isTooLong } from '../../common/completions'
import { CUT_WORDS, type Cut } from '../../common/cut'
import { parsed } from '../../common/json'
import { pause } from '../../common/pause'
import type { Refused } from '../../common/route'
import { refusalText } from '../account/ask'
import { failure, type Said } from '../kernel/language'
import { services } from '../kernel/services'
import { state } from '../kernel/state'

/** A failed request; the message is for people. */
export type RequestError = Error & {
  words?: Said
  /** The chosen model has left the account's catalogue, or can't call tools. */
  code?: 'MODEL_CATALOG_STALE' | 'AGENT_SEM_SUPORTE_TOOLS'
  /** What the service or the local server answered with. */
  status?: number
  /** Seconds after which the same may be asked again. */
  after?: number
  /** The service wasn't reached. */
  isOffline?: boolean
}

/** What went wrong, as data where the words are ours. */
export const reasonOf = ({ words, message }: RequestError) => words ?? message

const STALE = 'MODEL_CATALOG_STALE'

/** What a refused request says to people, whoever refused it. */
const refusalIn = (status: number, body: string): RequestError => {
  const read = parsed<Partial<Refused> & { error?: { message?: string } }>(body)
  if (status === 409 && read?.error === STALE) {
    const stale = failure('Este modelo não está mais disponível. Confira a seleção de IA antes de enviar novamente.')
    return Object.assign(stale, { code: STALE } as const)
  }
  if (read?.error && refusalText(read)) return Object.assign(failure(read.error, read.values), { after: read.after })
  // A local server tells its errors as a record.
  if (read?.error?.message) return new Error(String(read.error.message))
  return failure('Erro do servidor {n}: {texto}', { n: status, texto: body.slice(0, 200) })
}

/** When the window last began to close or to load another page. The person may still have stayed. */
let leaving = Number.NEGATIVE_INFINITY
globalThis.addEventListener?.('beforeunload', () => {
  leaving = performance.now()
})

/**
 * A window that closes or loads anew loses its connections before it ends: in Firefox at once, however long the next page
 * takes to come. What it stored last says already that the answer was interrupted, so a failure is told after this.
 */
export const unlessClosing = async () => {
  await pause(300)
  await pause(leaving + 15_000 - performance.now())
}

let recovery: Promise<void> | undefined

/** Loads the account's catalogue again, once for all requests that failed over it: they are what the person hears about. */
const reloadCatalogue = () => {
  recovery ??= Promise.resolve(services.models?.invalidateUserFeatures())
    .catch(() => {})
    .then(() => {
      recovery = undefined
    })
  return recovery
}

/** The error of a refused request. When the model is gone, the selectors show the fresh catalogue before it is told. */
export const aiServerError = async (status: number, body: string, epoch: number): Promise<RequestError> => {
  const error = Object.assign(refusalIn(status, body), { status })
  if (error.code === STALE && epoch === state.featuresEpoch) await reloadCatalogue()
  return error
}

export const stopped = () => failure('Resposta interrompida antes de começar. Envie de novo quando quiser.')
export const stoppedEarly = () => stopped().message

/** What is said of an answer that its model would have gone on with. */
export const cutFailure = (cut: Cut) => failure(CUT_WORDS[cut])

/** What a failure says that has nothing to do with the connection, so that trying again doesn't help. */
export const ownWords = (error: RequestError): RequestError | undefined => {
  if (error.status === 403 || error.status === 429) return error
  if (!isTooLong(error.message)) return
  return failure(
    'A conversa ficou longa demais para este modelo. Volte a um prompt anterior, comece outra thread ou escolha um modelo maior.',
  )
}

/** What stands in the place of a reply that failed. */
export const explained = (error: RequestError): RequestError => {
  if (error.name === 'AbortError') return stopped()
  const erro = error.words ?? error.message.replace(/\.$/, '')
  return ownWords(error) ?? failure('Erro ao conectar: {erro}. Tente novamente.', { erro })
}
