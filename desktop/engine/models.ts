import http, { type IncomingMessage } from 'node:http'
import https from 'node:https'
import type { CodeStartConfig, EngineEvent, EngineHost } from '../../common/coding'
import { pause } from '../../common/pause'

/** How long the page may take to provide a new device token, and how often that is checked, in ms. */
const PATIENCE = 20_000
const PAUSE = 100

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
const LONGEST = 64 * 1024 * 1024

/** Yields the text of a response as it arrives. */
export async function* piecesOf(answer: IncomingMessage): AsyncGenerator<string> {
  let length = 0
  for await (const piece of answer.setEncoding('utf8')) {
    length += piece.length
    if (length > LONGEST) throw new Error('O servidor do modelo respondeu sem parar, e foi interrompido.')
    yield piece
  }
}

export const readText = async (answer: IncomingMessage) => {
  let text = ''
  for await (const piece of piecesOf(answer)) text += piece
  return text
}

/**
 * Connects an engine to its models. If the service refuses the device token, the page is told, and the request is repeated with
 * the next token.
 */
export const newModels = async (
  { localUrl, backendUrl, deviceToken }: CodeStartConfig & EngineHost,
  tell: (event: EngineEvent) => void,
): Promise<Models> => {
  if (!localUrl && !backendUrl) throw new Error('Backend não configurado.')
  const address = (localUrl || backendUrl).replace(/\/+$/, '')
  const postAs = (token: string, path: string, body: string, signal?: AbortSignal) => {
    const headers = { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' }
    return send(address + path, { method: 'POST', headers, signal }, body)
  }
  if (localUrl) return { isLocal: true, post: (...asked) => postAs('local', ...asked) }

  const token = async () => {
    const kept = await deviceToken()
    if (!kept) throw new Error('Sem token de dispositivo. Gere um nas configurações.')
    return kept
  }
  await token()
  const another = async (refused: string, signal?: AbortSignal) => {
    for (let left = PATIENCE; left > 0; left -= PAUSE) {
      const kept = await deviceToken()
      if (kept && kept !== refused) return kept
      await pause(PAUSE, signal)
    }
    return null
  }
  return {
    isLocal: false,
    async post(path, body, signal) {
      const first = await token()
      const answer = await postAs(first, path, body, signal)
      if (answer.statusCode !== 401) return answer
      tell({ type: 'device-token.refused', data: {} })
      const next = await another(first, signal)
      if (!next) return answer
      answer.resume()
      return postAs(next, path, body, signal)
    },
  }
}
