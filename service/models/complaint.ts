import { callsNone, type Tool } from '../../common/completions'
import { Refusal } from '../api/refusal'
import { readJson } from '../json'

/** No vendor wraps its words up further. */
const DEEPEST = 10

/** Some vendors put a sentence, some an object into another, and some list what is wrong with its place in the request. */
const wordsOf = (said: unknown, depth = 0): string => {
  if (typeof said === 'string') return said
  if (typeof said !== 'object' || said === null || depth > DEEPEST) return ''
  const within = (part: unknown) => wordsOf(part, depth + 1)
  if (Array.isArray(said)) return said.map(within).filter(Boolean).join('; ')
  const { error, message, detail, msg, loc } = said as Record<string, unknown>
  const place = Array.isArray(loc) ? loc.join('.') : ''
  return [place, within(error ?? message ?? detail ?? msg)].filter(Boolean).join(': ')
}

/** The vendor's own words, which say best what is wrong with a request; never with a key in them. */
export const complaintIn = (text: string, key?: string): string => {
  const said = readJson(text)
  // A page of HTML says nothing that helps.
  const words = said !== undefined ? wordsOf(said) : /^\s*</.test(text) ? '' : text
  return (key ? words.replaceAll(key, '•••') : words).slice(0, 300)
}

/** Seconds until an API takes requests again, which it tells as their number or as a date. */
const waitIn = (told = '') => Math.ceil(Number(told) || (Date.parse(told) - Date.now()) / 1000)

const tooMany = (after?: string) => {
  const n = waitIn(after)
  if (n > 0 && n < 100) {
    return new Refusal(429, 'Esta API recebeu pedidos demais. Tente de novo em {n} segundos.', { n })
  }
  return n > 0
    ? new Refusal(429, 'Esta API recebeu pedidos demais. Tente de novo em {n} minutos.', { n: Math.ceil(n / 60) })
    : new Refusal(429, 'Esta API recebeu pedidos demais. Espere um pouco e tente de novo.')
}

interface Refused {
  /** What the request offered. */
  tools?: Tool[]
  /** The answer's Retry-After. */
  after?: string
  /** The API is another's, who alone can mend it. */
  isLent?: boolean
}

/** What a complaint means. */
export const refusalOf = (status: number, complaint: string, { tools, after, isLent }: Refused = {}): Refusal => {
  // Vendors also forbid a model, a country or a question, each with its reason.
  if (status === 401 || (status === 403 && (!complaint || /\bkey\b|auth|credential/i.test(complaint)))) {
    return new Refusal(
      424,
      isLent
        ? 'A API recusou a chave. Avise quem a administra, ou escolha outra IA.'
        : 'A API recusou a chave. Confira a chave em Configurações → IA ou escolha outra IA.',
    )
  }
  // A vendor that says how long to wait may also advertise a larger plan.
  const isBrief = /try again in \d/i.test(complaint)
  if (status === 402 || (status === 429 && !isBrief && /quota|balance|billing|credit/i.test(complaint))) {
    return new Refusal(
      429,
      'A conta desta API está sem saldo ou passou da cota. Confira o plano no site do fornecedor.',
    )
  }
  if (status === 429) return tooMany(after)
  if (status < 500 && callsNone(complaint, tools)) {
    return new Refusal(400, 'Este modelo não chama ferramentas (tools): {texto}', { texto: complaint })
  }
  if (status === 404 || (status < 500 && /model.*(not (found|exist)|does not exist|unknown)/i.test(complaint))) {
    return new Refusal(424, 'A API não conhece este modelo. Escolha outro modelo ou confira o endereço da API.')
  }
  if (status >= 500) return new Refusal(424, 'A API está com problemas agora ({n}).', { n: status })
  // The page takes a 400 that speaks of tools for a model without any.
  return complaint
    ? new Refusal(/tool|ferramenta/i.test(complaint) ? 424 : 400, 'A API recusou o pedido: {texto}', {
        texto: complaint,
      })
    : new Refusal(400, 'A API recusou o pedido (erro {n}).', { n: status })
}
