import { fillPlaces } from '../text'

/** What people read when a tool server fails. The page replaces some of them by advice for the browser or the desktop. */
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
  /** The server's own error message. */
  serverMessage?: unknown
  /** The status of the HTTP response. */
  status?: number
  /** The code of the JSON-RPC error. */
  code?: unknown
  /** Whether the server has forgotten the session. */
  isSessionLost?: boolean
  /** The `WWW-Authenticate` header, which tells where to sign in. */
  challenge?: string
}

export class McpFailure extends Error {
  /** The server's own error message; empty if it sent none. */
  readonly serverMessage: string
  constructor(
    readonly reason: keyof typeof REASONS,
    readonly details: Details = {},
  ) {
    const text = typeof details.serverMessage === 'string' ? details.serverMessage.trim().slice(0, 4000) : ''
    super(text || fillPlaces(REASONS[reason], details.values))
    this.serverMessage = text
  }
}
