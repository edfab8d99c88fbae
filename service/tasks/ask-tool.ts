import * as v from 'valibot'
import { Refusal } from '../api/refusal'
import { readJson } from '../json'
import { type OutsideFetch, readText } from '../models/outside-fetch'
import type { Answer, AskTool, Credentials, Tool } from './tool'

/** Milliseconds for a request, since a person waits for it. */
const TIMEOUTS = { silenceTimeoutMs: 20_000, timeoutMs: 30_000 }

/** The text of a vendor's error, whichever field it is in. */
const errorMessageIn = (body: unknown): string => {
  if (typeof body === 'string') return body
  if (Array.isArray(body)) return body.map(errorMessageIn).filter(Boolean).join('; ')
  if (typeof body !== 'object' || !body) return ''
  const { extensions, message, errorMessages, errors, errorDescription, err, error } = body as Record<string, unknown>
  const { userPresentableMessage } = (extensions ?? {}) as { userPresentableMessage?: string }
  const fields =
    errors && typeof errors === 'object' && !Array.isArray(errors)
      ? Object.entries(errors).map(([field, text]) => `${field}: ${errorMessageIn(text)}`)
      : errors
  for (const field of [userPresentableMessage, message, errorDescription, [errorMessages, fields], err, error]) {
    const text = errorMessageIn(field)
    if (text) return text
  }
  return ''
}

/** Seconds until the tool takes requests again, where it says so. */
const retryAfterSeconds = ({ headers, body }: Answer) =>
  Math.ceil(
    Number(headers['retry-after'] ?? body?.error_extra?.retry_after ?? body?.errors?.[0]?.extensions?.retry_in_seconds),
  )

const refusalByTool = ({ name: app }: Tool, answer: Answer, isLent: boolean) => {
  const { status, body } = answer
  if (status === 401 && isLent) {
    return new Refusal(
      424,
      'O {app} recusou a conta da empresa. Avise quem a administra, ou conecte a sua em Configurações → Integrações.',
      { app },
    )
  }
  if (status === 401) {
    return new Refusal(424, 'O {app} recusou as credenciais. Confira se foram copiadas inteiras e conecte de novo.', {
      app,
    })
  }
  if (status === 429) {
    const n = retryAfterSeconds(answer)
    return n > 0
      ? new Refusal(429, 'O {app} recebeu pedidos demais. Tente de novo em {n} segundos.', { app, n })
      : new Refusal(429, 'O {app} recebeu pedidos demais. Espere um pouco e tente de novo.', { app })
  }
  const texto = errorMessageIn(body).slice(0, 300) || `HTTP ${status}`
  return status >= 500
    ? new Refusal(424, 'O {app} está com problemas agora. Tente de novo em instantes.', { app })
    : new Refusal(424, 'O {app} recusou o pedido: {texto}', { app, texto })
}

const parsed = (text: string) => {
  const json = readJson(text)
  if (json !== undefined) return json
  // Some errors are plain text. A page of HTML says nothing that helps.
  return /^\s*</.test(text) ? '' : text
}

/**
 * Returns a function that sends requests to a tool with the given credentials. With `isLent`, they are an organisation's, which
 * its members can't correct.
 */
export const newAskTool = (outside: OutsideFetch, tool: Tool, credentials: Credentials, isLent = false): AskTool => {
  const { name: app } = tool
  const unconfirmed = () =>
    new Refusal(504, 'O {app} não confirmou a criação. Veja lá se a task já existe antes de tentar de novo.', { app })
  const unreachable = () =>
    new Refusal(424, 'Não foi possível falar com o {app} agora. Tente de novo em instantes.', { app })

  return async (path, schema, { query = {}, body, form, isCreation } = {}) => {
    const url = new URL(tool.base(credentials) + path)
    for (const [name, value] of Object.entries(query)) {
      if (value !== undefined) url.searchParams.set(name, String(value))
    }
    const headers = tool.headers(credentials)
    if (form) headers['Content-Type'] = 'application/x-www-form-urlencoded'
    const requestBody = form ? String(new URLSearchParams(form)) : body === undefined ? undefined : JSON.stringify(body)
    const answer = await outside(url.href, {
      method: requestBody === undefined ? 'GET' : 'POST',
      body: requestBody,
      headers,
      mayRepeat: !isCreation,
      ...TIMEOUTS,
    })
      .then(async answer => ({
        status: answer.statusCode!,
        headers: answer.headers,
        body: parsed(await readText(answer)),
      }))
      .catch(error => {
        if (!(error instanceof Refusal)) throw error
        throw isCreation ? unconfirmed() : unreachable()
      })
    const status = tool.statusOf?.(answer) ?? answer.status
    if (status >= 500 && isCreation) throw unconfirmed()
    if (status < 200 || status > 299) throw refusalByTool(tool, { ...answer, status }, isLent)
    const checked = v.safeParse(schema, answer.body)
    if (!checked.success) throw isCreation ? unconfirmed() : unreachable()
    return checked.output
  }
}
