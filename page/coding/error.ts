import type { EngineError } from '../../common/coding'
import { TOO_LONG } from '../../common/completions'
import { t } from '../kernel/language'
import { errorText } from './engine'
import type { Notice } from './message'

/** Explains failures of model APIs by patterns in their messages. The first match counts. */
const CODE_ERROS: [RegExp, string][] = [
  // First, because such a message may also mention limits and larger plans.
  [
    TOO_LONG,
    'A conversa passou do tamanho que esse modelo aceita. Encerre e comece uma sessão nova, ou escolha um modelo de janela maior.',
  ],
  [
    /\b401\b|unauthorized|invalid[_ ]api[_ ]key|authentication|recusou a chave/i,
    'A API de código recusou a credencial (401). A chave cadastrada está errada ou foi revogada — refaça o cadastro nas configurações.',
  ],
  [
    /\b403\b|forbidden|permission/i,
    'A API de código aceitou a chave mas negou o acesso (403). Normalmente é o modelo não liberado para essa conta.',
  ],
  [
    /\b429\b|rate.?limit|too many requests|pedidos demais/i,
    'A API de código atingiu o limite de chamadas (429). Espere um pouco e peça de novo, ou use um modelo com limite maior.',
  ],
  [
    /\b402\b|insufficient|quota|billing|credit|sem saldo/i,
    'A conta na API de código está sem crédito ou cota. É preciso recarregar no painel do fornecedor.',
  ],
  [
    /model.*(not found|unavailable|does not exist)|unknown model|invalid model|não conhece este modelo/i,
    'O fornecedor não reconhece esse modelo. Escolha outro no seletor acima — o id vai do app direto para a API, sem tradução.',
  ],
  [
    /\bE[A-Z]+(REFUSED|RESET|FOUND|TIMEDOUT|UNREACH|AGAIN)\b|network|fetch failed|socket hang up|^aborted$/i,
    'Não consegui falar com a API de código. Verifique a conexão — se estiver no canal privado, confira se o servidor local está de pé.',
  ],
]

/** The notice for a failure. A known one is explained, and the original message is always shown too. */
export const failureNotice = ({ message, words }: EngineError): Notice => {
  const explained = CODE_ERROS.find(([pattern]) => pattern.test(message))
  return { tipo: 'erro', texto: explained?.[1] ?? 'Falhou: {motivo}', motivo: { message, words } }
}

/** The text of a notice, in the person's language. */
export const noticeText = ({ texto, valores, motivo }: Notice) => {
  if (!motivo) return t(texto, valores)
  const reason = errorText(motivo).trim() || t('erro desconhecido')
  const text = t(texto, { ...valores, motivo: reason })
  return texto.includes('{motivo}') ? text : `${text}\n\n(${reason})`
}
