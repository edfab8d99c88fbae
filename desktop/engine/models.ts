import http, { type IncomingMessage } from 'node:http'
import https from 'node:https'
import type { CodeStartConfig, EngineEvent, EngineHost } from '../../common/coding'
import { pause } from '../../common/pause'

/** Milliseconds that the page has to bring a new device token, and between two looks for it. */
const PATIENCE = 20_000
const PAUSE = 100

/** Where an engine reaches its models: at the service, or at a model server of the person's own network. */
export interface Models {
  isLocal: boolean
  /** Gives the answer as soon as its headers are there, whatever they say. */
  post(path: string, body: string, signal?: AbortSignal): Promise<IncomingMessage>
}

/** Asks an address. No time limit: a model on somebody's own machine may think for minutes before its first word. */
export const send = (address: string, options: http.RequestOptions, body?: string) =>
  new Promise<IncomingMessage>((done, fail) => {
    const { request } = address.startsWith('https:') ? https : http
    request(address, options, done).on('error', fail).end(body)
  })

/** Characters of one answer. No model has as much to say, and one that never ends would take all memory. */
const LONGEST = 64 * 1024 * 1024

/** An answer as it comes. */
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
 * The way to the models for one start of an engine. A token that the service takes no longer is told to the page; whoever
 * waits for an answer then gets it with the next token.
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
