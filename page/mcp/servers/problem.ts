import { McpFailure, REASONS } from '../../../common/mcp/failure'
import { t } from '../../kernel/language'

/** Reasons for which a sign-in fails in a browser. A pasted key works instead. */
const HERE: Partial<Record<keyof typeof REASONS, string>> = {
  hidden: 'o provedor pediu login mas não expõe OAuth descobrível — cole um Bearer token no lugar',
  registration: 'registro do Velmora no provedor falhou (HTTP {status}) — cole um token no lugar',
  unregistered: 'provedor sem registro dinâmico de cliente (DCR) — cole um Bearer token no lugar',
}

/** Turns a failure into an error in the person's language. `precisaAuth`: whether the server requires a sign-in. */
export const problemOf = (error: unknown, words: typeof HERE = {}, nome = ''): Error & { precisaAuth?: boolean } => {
  if (!(error instanceof McpFailure)) return error as Error
  const { reason, said, details } = error
  const text =
    reason === 'unreachable' && !words.unreachable && !navigator.onLine
      ? t('Falha de conexão. Verifique sua internet.')
      : said || t(words[reason] ?? HERE[reason] ?? REASONS[reason], { ...details.values, nome })
  return Object.assign(new Error(text), { precisaAuth: reason === 'login' })
}
