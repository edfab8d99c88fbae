import { isTooLong } from '../../common/completions'
import type { Cut } from '../../common/cut'
import { refusalText } from '../account/ask'
import { t } from '../kernel/language'
import { services } from '../kernel/services'
import { state } from '../kernel/state'

/** A failed request; the message is for people. */
export type RequestError = Error & {
  /** The chosen model has left the account's catalogue, or can't call tools. */
  code?: 'MODEL_CATALOG_STALE' | 'AGENT_SEM_SUPORTE_TOOLS'
  /** What the service or the local server answered with. */
  status?: number
}

const STALE = 'MODEL_CATALOG_STALE'

const parsed = (body: string) => {
  try {
    return JSON.parse(body)
  } catch {
    return undefined
  }
}

/** What a refused request says to people, whoever refused it. */
export const serverErrorMessage = (status: number, body: string): string => {
  const read = parsed(body)
  if (status === 409 && read?.error === STALE) {
    return t('Este modelo não está mais disponível. Confira a seleção de IA antes de enviar novamente.')
  }
  // A local server tells its errors as a record.
  const text = refusalText(read) ?? read?.error?.message
  return text ? String(text) : t('Erro do servidor {n}: {texto}', { n: status, texto: body.slice(0, 200) })
}

/**
 * A window that closes or loads anew loses its connections some moments before it ends. What it stored last says already
 * that the answer was interrupted, so a failure is told after this.
 */
export const unlessClosing = () => new Promise(done => setTimeout(done, 300))

let recovery: { epoch: number; done: Promise<unknown> } | null = null

/** Loads the account's catalogue again, once for all requests that failed over it. */
const reloadCatalogue = (epoch: number) => {
  if (recovery?.epoch !== epoch) {
    const mine = {
      epoch,
      // The failed request is what the person hears about.
      done: Promise.resolve(services.models?.invalidateUserFeatures())
        .catch(() => {})
        .then(() => {
          if (recovery === mine) recovery = null
        }),
    }
    recovery = mine
  }
  return recovery!.done
}

/** The error of a refused request. When the model is gone, the selectors show the fresh catalogue before it is told. */
export const aiServerError = async (status: number, body: string, epoch: number): Promise<RequestError> => {
  const error: RequestError = Object.assign(new Error(serverErrorMessage(status, body)), { status })
  if (status === 409 && parsed(body)?.error === STALE) {
    error.code = STALE
    if (epoch === state.featuresEpoch) await reloadCatalogue(epoch)
  }
  return error
}

export const stoppedEarly = () => t('Resposta interrompida antes de começar. Envie de novo quando quiser.')

/** What is said of an answer that its model would have gone on with. */
export const cutText = (cut: Cut) =>
  cut === 'length'
    ? t('A resposta chegou ao tamanho máximo deste modelo. Peça para ele continuar.')
    : t('Um filtro da API cortou esta resposta. Escreva o pedido de outro jeito ou escolha outro modelo.')

/** What a failure says that has nothing to do with the connection, so that trying again doesn't help. */
export const ownWords = ({ message, status }: RequestError) => {
  if (status === 403 || status === 429) return message
  if (!isTooLong(message)) return
  return t(
    'A conversa ficou longa demais para este modelo. Volte a um prompt anterior, comece outra thread ou escolha um modelo maior.',
  )
}

/** What stands in the place of a reply that failed. */
export const failureText = (error: RequestError) =>
  error.name === 'AbortError'
    ? stoppedEarly()
    : (ownWords(error) ?? t('Erro ao conectar: {erro}. Tente novamente.', { erro: error.message.replace(/\.$/, '') }))
