import { retryAfterSeconds } from '../../common/api-error'
import { pictureTypeOf } from '../../common/picture-type'
import { Refusal } from '../api/refusal'
import { parseJsonPieces } from '../json'
import { pause, shouldPause } from '../pause'
import { apiErrorIn, refusalByModel } from './api-errors'
import { readBytes, readPieces } from './outside-fetch'
import type { UsableApi } from './registry'

export interface PicturePrompt {
  prompt: string
  model: string
  size: [width: number, height: number]
}

/** Bytes of a response: more than any picture takes in base64. */
const MAX_PICTURE_BYTES = 48 * 1024 * 1024

/** Milliseconds after which a request ends even if its answer is still coming: nobody has to stay connected for it. */
const REQUEST_TIMEOUT_MS = 15 * 60 * 1000

/** Bytes of an error, which is searched for the picture sizes that it names. */
const MAX_ERROR_BYTES = 256 * 1024

const notAPicture = () =>
  new Refusal(424, 'A API respondeu algo que não é uma imagem. Confira o endereço dela em Configurações → IA.')

export const imageTypeOf = (bytes: Buffer): string => {
  const type = pictureTypeOf(bytes)
  if (!type) throw notAPicture()
  return type
}

interface Call {
  address?: string
  /** Without a body, the request is a GET. */
  body?: object
  headers?: Record<string, string>
}

const call = async (
  { provider, key, outside, isLent }: UsableApi,
  signal: AbortSignal,
  { address, body, headers }: Call,
) => {
  const answer = await outside(address ?? provider.baseUrl, {
    method: body ? 'POST' : 'GET',
    body: body && JSON.stringify(body),
    key,
    headers,
    timeoutMs: REQUEST_TIMEOUT_MS,
    signal,
  })
  const status = answer.statusCode!
  const isGood = status >= 200 && status < 300
  const pieces = await readPieces(answer, isGood ? MAX_PICTURE_BYTES : MAX_ERROR_BYTES)
  const text = isGood ? '' : Buffer.concat(pieces).toString()
  const complaint = () => apiErrorIn(text, key)
  const after = isGood ? 0 : retryAfterSeconds(complaint(), answer.headers['retry-after'])
  return { status, pieces, text, isGood, complaint, after, isLent }
}
type Answer = Awaited<ReturnType<typeof call>>

// biome-ignore lint/suspicious/noExplicitAny: each vendor answers in its own form, and callers check the fields that they read
const read = async ({ isGood, status, pieces, complaint, ...refused }: Answer): Promise<any> => {
  if (!isGood) throw refusalByModel(status, complaint(), refused)
  const json = await parseJsonPieces(pieces).catch(() => undefined)
  if (json === undefined) throw notAPicture()
  return json ?? {}
}

/** Characters that are decoded in one go. */
const PIECE_CHARS = 256 * 1024

/** Decodes a picture from base64, with or without line breaks. */
const decodeBase64 = async (base64: string) => {
  const pieces: Buffer[] = []
  let remainder = ''
  for (let at = 0; at < base64.length; at += PIECE_CHARS) {
    const characters = remainder + base64.slice(at, at + PIECE_CHARS).replace(/\s+/g, '')
    // Only groups of four characters can be decoded.
    const end = characters.length - (characters.length % 4)
    pieces.push(Buffer.from(characters.slice(0, end), 'base64'))
    remainder = characters.slice(end)
    if (shouldPause()) await pause()
  }
  return Buffer.concat([...pieces, Buffer.from(remainder, 'base64')])
}

/** Downloads a picture from the address that the API gave for it, which is public, and valid only for a while. */
const download = async ({ outside }: UsableApi, signal: AbortSignal, address: unknown): Promise<Buffer> => {
  if (typeof address !== 'string' || !/^https?:/i.test(address) || !URL.canParse(address)) throw notAPicture()
  const answer = await outside(address, {
    method: 'GET',
    headers: { Accept: 'image/*' },
    anyHost: true,
    timeoutMs: REQUEST_TIMEOUT_MS,
    signal,
  })
  if (answer.statusCode !== 200) {
    answer.destroy()
    throw refusalByModel(answer.statusCode!, '')
  }
  return readBytes(answer, MAX_PICTURE_BYTES)
}

/** The sizes that most APIs with a fixed choice take. */
const COMMON_SIZES = ['1024x1024', '1536x1024', '1024x1536']

/** The size of the closest shape, among those that the error about `refused` names, or else the usual ones. */
const closestSize = ([width, height]: PicturePrompt['size'], refused: string, complaint: string) => {
  const named = (complaint.match(/\b\d{3,4}x\d{3,4}\b/g) ?? []).filter(size => size !== refused)
  const offBy = (size: string) => {
    const [across, down] = size.split('x').map(Number)
    return Math.abs(Math.log((across * height) / (down * width)))
  }
  // A single size may only be an upper limit.
  return (named.length > 1 ? named : COMMON_SIZES).reduce((best, one) => (offBy(one) < offBy(best) ? one : best))
}

/** Has an API make a picture. */
export const askForPicture = async (
  api: UsableApi,
  { size, ...ask }: PicturePrompt,
  signal: AbortSignal,
): Promise<Buffer> => {
  // APIs want sides that are multiples of 16.
  const exact = size.map(side => Math.round(side / 16) * 16).join('x')
  let answer = await call(api, signal, { body: { ...ask, size: exact } })
  // Searches the whole body: some APIs name the field only outside of their message.
  if ([400, 422].includes(answer.status) && /size|resolution|dimension/i.test(answer.text)) {
    answer = await call(api, signal, { body: { ...ask, size: closestSize(size, exact, answer.text) } })
  }
  const { b64_json, url } = (await read(answer)).data?.[0] ?? {}
  return typeof b64_json === 'string' ? decodeBase64(b64_json) : download(api, signal, url)
}

/** Whether an API answers at once with the id of a task, and goes on working. */
export const worksWithTasks = ({ provider }: UsableApi) => provider.protocol === 'wan-dashscope'

/** Has such an API begin a picture, and resolves to the id of its task. */
export const orderPicture = async (
  api: UsableApi,
  { model, prompt, size }: PicturePrompt,
  signal: AbortSignal,
): Promise<string> => {
  const isOld = api.provider.baseUrl.endsWith('/image-synthesis')
  const input = isOld ? { prompt } : { messages: [{ role: 'user', content: [{ text: prompt }] }] }
  const parameters = { size: size.join('*'), n: 1, watermark: false }
  const headers = { 'X-DashScope-Async': 'enable' }
  const { output } = await read(await call(api, signal, { headers, body: { model, input, parameters } }))
  if (typeof output?.task_id !== 'string') throw notAPicture()
  return output.task_id
}

/** The picture of a task if it is done, or else the state of the task. */
export const checkPictureTask = async (
  api: UsableApi,
  task: string,
  signal: AbortSignal,
): Promise<{ bytes: Buffer } | { status: 'RUNNING' | 'FAILED' }> => {
  const address = new URL(api.provider.baseUrl)
  address.pathname = address.pathname.replace(/\/services\/.*$|\/*$/, `/tasks/${task}`)
  const { output } = await read(await call(api, signal, { address: address.href }))
  if (output?.task_status !== 'SUCCEEDED') {
    return { status: ['FAILED', 'CANCELED', 'UNKNOWN'].includes(output?.task_status) ? 'FAILED' : 'RUNNING' }
  }
  const parts: { image?: unknown }[] = output.choices?.[0]?.message?.content ?? []
  const picture = parts.find(({ image }) => image)?.image ?? output.results?.[0]?.url
  return { bytes: await download(api, signal, picture) }
}
