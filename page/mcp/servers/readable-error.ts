import { McpFailure, REASONS } from '../../../common/mcp/failure'
import { t } from '../../kernel/language'

/** Reasons for which a sign-in fails in a browser. A pasted key works instead. */
const BROWSER_REASONS: Partial<Record<keyof typeof REASONS, string>> = {
  hidden: 'o provedor pediu login mas não expõe OAuth descobrível — cole um Bearer token no lugar',
  registration: 'registro do Velmora no provedor falhou (HTTP {status}) — cole um token no lugar',
  unregistered: 'provedor sem registro dinâmico de cliente (DCR) — cole um Bearer token no lugar',
}

/** Turns a failure into an error in the person's language. `precisaAuth`: whether the server requires a sign-in. */
export const readableError = (
  error: unknown,
  words: typeof BROWSER_REASONS = {},
  nome = '',
): Error & { precisaAuth?: boolean } => {
  if (!(error instanceof McpFailure)) return error as Error
  const { reason, serverMessage, details } = error
  const text =
    reason === 'unreachable' && !words.unreachable && !navigator.onLine
      ? t('Falha de conexão. Verifique sua internet.')
      : serverMessage || t(words[reason] ?? BROWSER_REASONS[reason] ?? REASONS[reason], { ...details.values, nome })
  return Object.assign(new Error(text), { precisaAuth: reason === 'login' })
}
