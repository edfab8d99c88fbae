import http, { type IncomingMessage } from 'node:http'
import https from 'node:https'
import type { CodeStartConfig, EngineEvent, EngineHost } from '../../common/coding'
import { delay } from '../../common/delay'

/** How long the page may take to provide a new device token, and how often that is checked, in ms. */
const TOKEN_TIMEOUT_MS = 20_000
const TOKEN_CHECK_MS = 100

/** An engine's access to its models: through the service, or from a model server in the person's own network. */
export interface Models {
  isLocal: boolean
  /** Resolves to the response as soon as its headers are there, whatever its status is. */
  post(path: string, body: string, signal?: AbortSignal): Promise<IncomingMessage>
}

/** Sends a request, without a timeout: a model on the person's own machine may think for minutes before its first word. */
export const send = (address: string, options: http.RequestOptions, body?: string) =>
  new Promise<IncomingMessage>((done, fail) => {
    const { request } = address.startsWith('https:') ? https : http
    request(address, options, done).on('error', fail).end(body)
  })

/** The most characters of one response. No model writes as much, and an endless response would use up all memory. */
const MAX_RESPONSE_CHARS = 64 * 1024 * 1024

/** Yields the text of a response as it arrives. */
export async function* responsePieces(response: IncomingMessage): AsyncGenerator<string> {
  let length = 0
  for await (const piece of response.setEncoding('utf8')) {
    length += piece.length
    if (length > MAX_RESPONSE_CHARS) throw new Error('O servidor do modelo respondeu sem parar, e foi interrompido.')
    yield piece
  }
}

export const readText = async (response: IncomingMessage) => {
  let text = ''
  for await (const piece of responsePieces(response)) text += piece
  return text
}

/**
 * Connects an engine to its models. If the service refuses the device token, the page is told, and the request is repeated with
 * the next token.
 */
export const newModels = async (
  { localUrl, backendUrl, deviceToken }: CodeStartConfig & EngineHost,
  onEvent: (event: EngineEvent) => void,
): Promise<Models> => {
  if (!localUrl && !backendUrl) throw new Error('Backend não configurado.')
  const address = (localUrl || backendUrl).replace(/\/+$/, '')
  const postAs = (token: string, path: string, body: string, signal?: AbortSignal) => {
    const headers = { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' }
    return send(address + path, { method: 'POST', headers, signal }, body)
  }
  if (localUrl) return { isLocal: true, post: (...args) => postAs('local', ...args) }

  const token = async () => {
    const stored = await deviceToken()
    if (!stored) throw new Error('Sem token de dispositivo. Gere um nas configurações.')
    return stored
  }
  await token()
  const nextToken = async (refused: string, signal?: AbortSignal) => {
    for (let remainingMs = TOKEN_TIMEOUT_MS; remainingMs > 0; remainingMs -= TOKEN_CHECK_MS) {
      const stored = await deviceToken()
      if (stored && stored !== refused) return stored
      await delay(TOKEN_CHECK_MS, signal)
    }
    return null
  }
  return {
    isLocal: false,
    async post(path, body, signal) {
      const first = await token()
      const response = await postAs(first, path, body, signal)
      if (response.statusCode !== 401) return response
      onEvent({ type: 'device-token.refused', data: {} })
      const renewed = await nextToken(first, signal)
      if (!renewed) return response
      response.resume()
      return postAs(renewed, path, body, signal)
    },
  }
}
