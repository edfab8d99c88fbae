import { createHash } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { ModelMessage } from '../../common/chat'
import type { Tool } from '../../common/completions'
import type { ModelProvider } from '../../common/models'
import { inTurns, isAboutTurns, withoutSystem } from '../../common/turns'
import { complaintIn, refusalOf } from './complaint'
import { type OutsideRequest, readText } from './outside'
import type { UsableApi } from './registry'

/** What a conversation asks of a model, whatever API it goes to. */
export interface Ask {
  stream: boolean
  model: string
  messages: ModelMessage[]
  temperature?: number
  effort?: 'low' | 'medium' | 'high'
  /** Whether the model reasons before it answers. */
  tracker: boolean
  search: boolean
  tools?: Tool[]
  max_tokens?: number
  /** Fields of whoever knows this API, in the place of its dialect. */
  own?: object
}

type Body = Record<string, unknown> & { messages: ModelMessage[] }

/** Each vendor's own fields for reasoning, its depth and a web search of its own. */
const DIALECTS: Record<ModelProvider['thinking'], (ask: Ask) => object> = {
  none: ({ tracker, effort }) => (tracker ? { reasoning_effort: effort } : {}),
  deepseek: ({ tracker, effort }) => ({
    thinking: { type: tracker ? 'enabled' : 'disabled' },
    ...(tracker && { reasoning_effort: effort }),
  }),
  qwen: ({ tracker, effort }) => ({
    enable_thinking: tracker,
    ...(tracker && effort !== 'high' && { thinking_budget: effort === 'low' ? 2000 : 8000 }),
  }),
}

/** Takes fields out of a request; false when there were none. */
const without =
  (...fields: string[]) =>
  (body: Body) => {
    const found = fields.filter(field => body[field] !== undefined)
    for (const field of found) delete body[field]
    return found.length > 0
  }

const thinkHard = (body: Body) => {
  if (!['low', 'medium'].includes(body.reasoning_effort as string)) return false
  body.reasoning_effort = 'high'
  return true
}

/** Some models call tools only when they are told not to reason first, even where nobody asked them to. */
const callWithoutThought = (body: Body) => {
  if (!body.tools || body.reasoning_effort !== undefined) return false
  body.reasoning_effort = 'none'
  return true
}

/** Puts the messages into a form that more models take; false when they stood in it. */
const reshape = (form: (messages: ModelMessage[]) => ModelMessage[]) => (body: Body) => {
  const { length } = body.messages
  body.messages = form(body.messages)
  return body.messages.length < length
}

/**
 * Models differ in what they refuse; each complaint has its ways of asking again without what it is about, and each way says
 * whether there was anything to mend.
 */
const WAYS_OUT: { complaint: RegExp; mend: (body: Body) => boolean }[] = [
  { complaint: /stream.?options|include.?usage/i, mend: without('stream_options') },
  { complaint: /reasoning.?effort/i, mend: callWithoutThought },
  { complaint: /max_tokens|in the completion/i, mend: without('max_tokens') },
  { complaint: /temperature/i, mend: without('temperature') },
  { complaint: /enable.?search/i, mend: without('enable_search') },
  // Some models know only one depth.
  { complaint: /reasoning|effort/i, mend: thinkHard },
  {
    complaint: /reasoning|effort|thinking/i,
    mend: without('reasoning_effort', 'thinking', 'enable_thinking', 'thinking_budget'),
  },
  { complaint: /\brole|system|alternat/i, mend: reshape(inTurns) },
  { complaint: /\brole|system/i, mend: reshape(withoutSystem) },
]

/** Half of an emoji stays where a long text was cut, and many APIs refuse a whole request over it. A buffer takes none. */
const withoutHalves = (_: string, value: unknown) => (typeof value === 'string' ? Buffer.from(value).toString() : value)

/**
 * What each model refused before, so that only the first request of a kind takes the longer way. Whoever asks for something
 * odd spoils nothing for others: it is learnt for requests with the same settings alone.
 */
const learnt = new Map<string, Set<(typeof WAYS_OUT)[number]>>()
const MOST_LEARNT = 1000

/** Sends a request to an API and gives its answer once it accepted; a refusal comes in words that help. */
export const askApi = async (
  { provider, key, outside, isLent }: UsableApi,
  ask: Ask,
  { silence, signal }: { silence: number; signal?: AbortSignal },
): Promise<IncomingMessage> => {
  const { model, stream, messages, temperature, tools, max_tokens, own } = ask
  const dialect = own ?? DIALECTS[provider.thinking](ask)
  const body: Body = { model, stream, messages, temperature, tools, max_tokens, ...dialect }
  if (stream) body.stream_options = { include_usage: true }
  if (ask.search && provider.nativeSearch && provider.thinking === 'qwen') body.enable_search = true
  const settings = createHash('sha256').update(JSON.stringify([temperature, max_tokens, own]))
  const name = `${provider.id} ${model} ${settings.digest('base64url')}`
  const mended = new Set(learnt.get(name))
  for (const way of mended) way.mend(body)
  for (;;) {
    const request: OutsideRequest = { method: 'POST', key, body: JSON.stringify(body, withoutHalves), silence, signal }
    const answer = await outside(provider.baseUrl, request)
    // It isn't sent again, and the connection remembers it until the answer is done.
    request.body = undefined
    const status = answer.statusCode!
    if (status >= 200 && status < 300) {
      if (mended.size) learnt.set(name, mended)
      if (learnt.size > MOST_LEARNT) learnt.delete(learnt.keys().next().value!)
      return answer
    }
    const complaint = complaintIn(await readText(answer), key)
    const canHelp = (way: (typeof WAYS_OUT)[number]) =>
      !mended.has(way) && way.complaint.test(complaint) && way.mend(body)
    // Servers of open models fail at a template that wants other turns.
    const isRefused = [400, 422].includes(status) || (status === 500 && isAboutTurns(complaint))
    const way = isRefused && WAYS_OUT.find(canHelp)
    if (!way) throw refusalOf(status, complaint, { tools, after: answer.headers['retry-after'], isLent })
    mended.add(way)
  }
}
