import { filled } from '../text'

/** Why the way to a tool server ended, in words for people. An edition that knows a way out says it in words of its own. */
export const REASONS = {
  login: 'login necessário (o provedor pediu OAuth)',
  status: 'servidor respondeu HTTP {status}',
  unreachable: 'não foi possível falar com o servidor',
  closed: 'o servidor não aceita chamadas diretas do navegador (CORS) — no desktop ele funciona',
  late: 'o servidor não respondeu a tempo',
  cut: 'resposta do servidor terminou antes da resposta pedida',
  tooMuch: 'o servidor respondeu mais do que o Velmora aceita',
  foreign: 'neste endereço não responde um servidor MCP',
  moved: 'o servidor encaminha para {endereco} — use esse endereço',
  ended: 'servidor encerrou',
  dropped: 'desconectado',
  server: 'erro do servidor MCP',
  tool: 'a ferramenta retornou erro',
  asks: 'a ferramenta pede uma resposta no meio do trabalho, e o Velmora não sabe dar',
  hidden: 'o provedor pediu login mas não expõe OAuth descobrível (metadados ausentes)',
  misnamed:
    'a descrição do login em {provedor} é de outro provedor, ou não diz de quem é (issuer) — cole um Bearer token no lugar',
  registration: 'registro do Velmora no provedor falhou (HTTP {status})',
  unregistered: 'provedor OAuth sem registro dinâmico de cliente (DCR)',
  exchange: 'troca do código pelo token falhou (HTTP {status})',
  noToken: 'o provedor não devolveu um access_token.',
  cancelled: 'login cancelado no navegador',
  usedLogin: 'estado expirado ou já usado — tente conectar de novo pelo painel.',
  otherIssuer: 'a resposta do login não veio do provedor que foi perguntado',
} as const

interface Details {
  values?: Record<string, string | number>
  /** What the server itself says, in its own words. */
  said?: unknown
  /** Of the HTTP answer. */
  status?: number
  /** Of the error in the answer's body. */
  code?: unknown
  /** The server knew this program before, and doesn't any more. */
  forgot?: boolean
  /** The header with which the server asked for a sign-in: it tells where that is done. */
  challenge?: string
}

export class McpFailure extends Error {
  /** Empty where the server said nothing. */
  readonly said: string
  constructor(
    readonly reason: keyof typeof REASONS,
    readonly details: Details = {},
  ) {
    const said = typeof details.said === 'string' ? details.said.trim().slice(0, 4000) : ''
    super(said || filled(REASONS[reason], details.values))
    this.said = said
  }
}
