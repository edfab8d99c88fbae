import { bodyErrorMessage, errorMessageOf } from '../../common/api-error'
import { isToolUseUnsupported, type Tool } from '../../common/completions'
import { Refusal } from '../api/refusal'
import { readJson } from '../json'

/** Masks the key in a vendor's error message, since some vendors repeat it there, and shortens the message. */
const maskKey = (words: string, key?: string) => (key ? words.replaceAll(key, '•••') : words).slice(0, 1000)

export const apiErrorOf = (record: unknown, key?: string): string => maskKey(errorMessageOf(record), key)
export const apiErrorIn = (text: string, key?: string): string => maskKey(bodyErrorMessage(text, readJson), key)

/** Whether an API refuses the key. A 403 may also be about the model, the country or the question, and then says so. */
export const refusesKey = (status: number, complaint: string) =>
  status === 401 ||
  (status === 403 && (!complaint || /\bkey\b|auth|credential/i.test(complaint))) ||
  (status === 400 && /api.?key (is )?(not valid|invalid|expired)|(invalid|incorrect) api.?key/i.test(complaint))

/** The refusal for an API that takes requests again in `n` seconds; 0 if it didn't say when. */
export const tooManyRequests = (n = 0) => {
  if (!n) return new Refusal(429, 'Esta API recebeu pedidos demais. Espere um pouco e tente de novo.', {}, n)
  return n < 100
    ? new Refusal(429, 'Esta API recebeu pedidos demais. Tente de novo em {n} segundos.', { n }, n)
    : new Refusal(429, 'Esta API recebeu pedidos demais. Tente de novo em {n} minutos.', { n: Math.ceil(n / 60) }, n)
}

interface RefusalDetails {
  /** The tools that the request offered. */
  tools?: Tool[]
  /** Seconds after which the API takes requests again, where it says so. */
  after?: number
  /** The API belongs to somebody else, who alone can correct its settings. */
  isLent?: boolean
}

/** Turns an API's error into a refusal that tells people what they can do. */
export const refusalByModel = (
  status: number,
  complaint: string,
  { tools, after, isLent }: RefusalDetails = {},
): Refusal => {
  if (refusesKey(status, complaint)) {
    return new Refusal(
      424,
      isLent
        ? 'A API recusou a chave. Avise quem a administra, ou escolha outra IA.'
        : 'A API recusou a chave. Confira a chave em Configurações → IA ou escolha outra IA.',
    )
  }
  // If the vendor says how long to wait, words such as "billing" only advertise a larger plan.
  if (status === 402 || (status === 429 && !after && /quota|balance|billing|credit/i.test(complaint))) {
    return new Refusal(
      429,
      isLent
        ? 'A conta desta API está sem saldo ou passou da cota. Avise quem a administra, ou escolha outra IA.'
        : 'A conta desta API está sem saldo ou passou da cota. Confira o plano no site do fornecedor.',
    )
  }
  if (status === 429) return tooManyRequests(after)
  if (status < 500 && isToolUseUnsupported(complaint, tools)) {
    return new Refusal(400, 'Este modelo não chama ferramentas (tools): {texto}', { texto: complaint.slice(0, 300) })
  }
  if (status === 404 || (status < 500 && /model.*(not (found|exist)|does not exist|unknown)/i.test(complaint))) {
    return new Refusal(424, 'A API não conhece este modelo. Escolha outro modelo ou confira o endereço da API.')
  }
  if (status >= 500) return new Refusal(424, 'A API está com problemas agora ({n}).', { n: status }, 0)
  // The page may read a 400 that speaks of tools as a model that can't call any.
  return complaint
    ? new Refusal(/tool|ferramenta/i.test(complaint) ? 424 : 400, 'A API recusou o pedido: {texto}', {
        texto: complaint.slice(0, 300),
      })
    : new Refusal(400, 'A API recusou o pedido (erro {n}).', { n: status })
}
