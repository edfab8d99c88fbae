import { complaintIn as wordsIn, wordsOf } from '../../common/complaint'
import { callsNone, type Tool } from '../../common/completions'
import { Refusal } from '../api/refusal'
import { readJson } from '../json'

/** The vendor's own words, which say best what is wrong with a request; never with a key in them. */
const told = (words: string, key?: string) => (key ? words.replaceAll(key, '•••') : words).slice(0, 1000)

export const complaintOf = (record: unknown, key?: string): string => told(wordsOf(record), key)
export const complaintIn = (text: string, key?: string): string => told(wordsIn(text, readJson), key)

/** Whether an API takes no such key. Vendors also forbid a model, a country or a question, each with its reason. */
export const refusesKey = (status: number, complaint: string) =>
  status === 401 ||
  (status === 403 && (!complaint || /\bkey\b|auth|credential/i.test(complaint))) ||
  (status === 400 && /api.?key (is )?(not valid|invalid|expired)|(invalid|incorrect) api.?key/i.test(complaint))

/** What is said of an API that takes requests again after so many seconds; 0 where nobody knows. */
export const tooMany = (n = 0) => {
  if (!n) return new Refusal(429, 'Esta API recebeu pedidos demais. Espere um pouco e tente de novo.', {}, n)
  return n < 100
    ? new Refusal(429, 'Esta API recebeu pedidos demais. Tente de novo em {n} segundos.', { n }, n)
    : new Refusal(429, 'Esta API recebeu pedidos demais. Tente de novo em {n} minutos.', { n: Math.ceil(n / 60) }, n)
}

interface Refused {
  /** What the request offered. */
  tools?: Tool[]
  /** Seconds after which the API takes requests again, where it says so. */
  after?: number
  /** The API is another's, who alone can mend it. */
  isLent?: boolean
}

/** What a complaint means. */
export const refusalByModel = (status: number, complaint: string, { tools, after, isLent }: Refused = {}): Refusal => {
  if (refusesKey(status, complaint)) {
    return new Refusal(
      424,
      isLent
        ? 'A API recusou a chave. Avise quem a administra, ou escolha outra IA.'
        : 'A API recusou a chave. Confira a chave em Configurações → IA ou escolha outra IA.',
    )
  }
  // A vendor that says how long to wait may also advertise a larger plan.
  if (status === 402 || (status === 429 && !after && /quota|balance|billing|credit/i.test(complaint))) {
    return new Refusal(
      429,
      'A conta desta API está sem saldo ou passou da cota. Confira o plano no site do fornecedor.',
    )
  }
  if (status === 429) return tooMany(after)
  if (status < 500 && callsNone(complaint, tools)) {
    return new Refusal(400, 'Este modelo não chama ferramentas (tools): {texto}', { texto: complaint.slice(0, 300) })
  }
  if (status === 404 || (status < 500 && /model.*(not (found|exist)|does not exist|unknown)/i.test(complaint))) {
    return new Refusal(424, 'A API não conhece este modelo. Escolha outro modelo ou confira o endereço da API.')
  }
  if (status >= 500) return new Refusal(424, 'A API está com problemas agora ({n}).', { n: status }, 0)
  // The page takes a 400 that speaks of tools for a model without any.
  return complaint
    ? new Refusal(/tool|ferramenta/i.test(complaint) ? 424 : 400, 'A API recusou o pedido: {texto}', {
        texto: complaint.slice(0, 300),
      })
    : new Refusal(400, 'A API recusou o pedido (erro {n}).', { n: status })
}
