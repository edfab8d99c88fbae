import { unseen } from './chat'
import { TOO_LONG, type Turn } from './completions'
import type { ModelProvider } from './models'
import { wordsIn } from './reply'
import { inTurns, isAboutTurns, withoutSystem } from './turns'

/* The only place that knows how APIs differ in the requests that they take. */

type Effort = 'low' | 'medium' | 'high'

/** Each vendor's own fields for switching reasoning on or off, and for its effort. */
const DIALECTS: Record<ModelProvider['thinking'], (thinks: boolean, effort?: Effort) => object> = {
  none: (thinks, effort) => (thinks && effort ? { reasoning_effort: effort } : {}),
  deepseek: (thinks, effort) => ({
    thinking: { type: thinks ? 'enabled' : 'disabled' },
    ...(thinks && { reasoning_effort: effort }),
  }),
  qwen: (thinks, effort) => ({
    enable_thinking: thinks,
    ...(thinks && effort !== 'high' && { thinking_budget: effort === 'low' ? 2000 : 8000 }),
  }),
}

export const thinkingFor = (vendor: ModelProvider['thinking'] = 'none', thinks: boolean, effort?: Effort) =>
  DIALECTS[vendor](thinks, effort)

/** The body of a request to a model. `mend` changes it in place, but never a message within it. */
export interface Body {
  model?: string
  stream?: boolean
  messages: Turn[]
  [field: string]: unknown
}

/** Removes fields; returns false if there were none. All fixes below return whether they changed anything. */
const without =
  (...fields: string[]) =>
  (body: Body) => {
    const found = fields.filter(field => body[field] !== undefined)
    for (const field of found) delete body[field]
    return found.length > 0
  }

const raiseEffort = (body: Body) => {
  if (!['low', 'medium'].includes(body.reasoning_effort as string)) return false
  body.reasoning_effort = 'high'
  return true
}

/** Some models call tools only with reasoning explicitly off, even if nobody asked for it. */
const disableReasoning = (body: Body) => {
  if (!body.tools || body.reasoning_effort !== undefined) return false
  body.reasoning_effort = 'none'
  return true
}

/** Some models don't stream, for example to accounts that their vendor hasn't verified, and some only stream. */
const toggleStream = (body: Body) => {
  body.stream = !body.stream
  delete body.stream_options
  return true
}

const reshape = (form: (messages: Turn[]) => Turn[]) => (body: Body) => {
  const { length } = body.messages
  body.messages = form(body.messages)
  return body.messages.length < length
}

const rewrite = (form: (message: Turn) => Turn) => (body: Body) => {
  const before = body.messages
  body.messages = before.map(form)
  return body.messages.some((message, at) => message !== before[at])
}

/** Adds empty reasoning to answers that have none, such as those of another model: some APIs insist on the field. */
const withThoughts = (message: Turn): Turn =>
  message.role === 'assistant' && message.reasoning_content === undefined
    ? { ...message, reasoning_content: '' }
    : message

const KNOWN = ['role', 'content', 'tool_calls', 'tool_call_id', 'name']

const withKnownFields = (message: Turn): Turn =>
  Object.keys(message).every(name => KNOWN.includes(name))
    ? message
    : (Object.fromEntries(Object.entries(message).filter(([name]) => KNOWN.includes(name))) as Turn)

const withText = (message: Turn): Turn => (message.content == null ? { ...message, content: '' } : message)

const withoutPictures = (message: Turn): Turn => {
  const { content } = message
  if (!Array.isArray(content) || !content.some(({ type }) => type === 'image_url')) return message
  const text = content.map(part => wordsIn([part])).filter(Boolean)
  return { ...message, content: unseen(text.join('\n\n'), 'a API deste modelo não as aceitou') }
}

interface Way {
  complaint: RegExp
  /** Changes the request, and returns whether there was anything to change. */
  mend(body: Body): boolean
}

/** Removes pictures. An API that takes none complains about them, or asks for plain text. */
const UNSEEN: Way = { complaint: /image|multimodal|content|expected a string/i, mend: rewrite(withoutPictures) }

/** Known refusals, each with a change to the request after which it may be accepted. Tried from top to bottom, each once. */
const FIXES: Way[] = [
  { complaint: /stream.?options|include.?usage/i, mend: without('stream_options') },
  { complaint: /\bstream/i, mend: toggleStream },
  { complaint: /(must be|have to be) passed back|reasoning_content.* missing/i, mend: rewrite(withThoughts) },
  { complaint: /messages?\b.*(reasoning|extra_content|extra inputs|unsupported)/i, mend: rewrite(withKnownFields) },
  { complaint: /expected a string|content.*\b(null|none)\b/i, mend: rewrite(withText) },
  UNSEEN,
  { complaint: /reasoning.?effort/i, mend: disableReasoning },
  { complaint: /max_tokens/i, mend: without('max_tokens') },
  // Some APIs count `max_tokens` towards the length of the request.
  { complaint: TOO_LONG, mend: without('max_tokens') },
  { complaint: /temperature/i, mend: without('temperature') },
  { complaint: /enable.?search/i, mend: without('enable_search') },
  { complaint: /tool.?choice/i, mend: without('tool_choice') },
  // Some models know only one level of effort.
  { complaint: /reasoning|effort/i, mend: raiseEffort },
  {
    complaint: /reasoning|effort|think|unknown|unrecognized|unsupported|not permitted|invalid/i,
    mend: without('reasoning_effort', 'thinking', 'enable_thinking', 'thinking_budget'),
  },
  { complaint: /\brole|system|alternat|developer/i, mend: reshape(inTurns) },
  { complaint: /\brole|system|developer/i, mend: reshape(withoutSystem) },
]

/**
 * The fixes that worked for each model, so that only its first request is refused. They are kept apart by the request's settings,
 * so that odd settings don't change the requests of others.
 */
const learnt = new Map<string, Set<Way>>()
const MOST_LEARNT = 1000

/**
 * Prepares a request with the fixes learnt for `model`, which names the model and the settings of the request. After a refusal,
 * call `mend` and send the body again.
 */
export const newForms = (body: Body, model: string) => {
  const name = `${model} ${!!body.stream} ${!!body.tools}`
  const mended = new Set(learnt.get(name))
  for (const way of mended) way.mend(body)
  const tried = new Set(mended)
  let last: { way: Way; complaint: string; before: Body } | undefined
  return {
    /** Tries the next fix that fits the error; returns false if none is left. */
    mend(status: number, complaint: string) {
      // Servers of open models answer 500 when their template wants other roles or plain text, or can't stream with tools.
      // Gateways answer 404 when they find no model that sees pictures.
      const isRefused = isAboutTurns(complaint) || /image|multimodal|a string|with stream/i.test(complaint)
      if (![400, 413, 422].includes(status) && !([404, 500].includes(status) && isRefused)) return false
      // The same error again: the last fix didn't help. It is undone, and not learnt.
      if (last?.complaint === complaint) {
        mended.delete(last.way)
        for (const field in body) delete body[field]
        Object.assign(body, last.before)
      }
      const before = { ...body }
      const way = FIXES.find(one => !tried.has(one) && one.complaint.test(complaint) && one.mend(body))
      if (!way) return false
      tried.add(way)
      mended.add(way)
      last = { way, complaint, before }
      return true
    },
    /** Whether the pictures had to be left out. */
    isUnseen: () => mended.has(UNSEEN),
    /** Learns the fixes once the model has accepted. Nothing is learnt from a refused picture: the next may be fine. */
    keep() {
      if (mended.size && !mended.has(UNSEEN)) learnt.set(name, mended)
      if (learnt.size > MOST_LEARNT) learnt.delete(learnt.keys().next().value!)
    },
  }
}
