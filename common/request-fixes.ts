import { alternateRoles, isRoleError, withoutSystemMessages } from './alternate-roles'
import { withUnseenPicturesNote } from './chat'
import { type CompletionMessage, TOO_LONG } from './completions'
import type { ModelProvider } from './models'
import { contentText } from './reply'

/* Model APIs differ in the requests that they accept. This file adapts a request to its API, mostly after a refusal. */

type Effort = 'low' | 'medium' | 'high'

/** Each vendor's own fields for switching reasoning on or off, and for its effort. */
const THINKING_FIELDS: Record<ModelProvider['thinking'], (thinks: boolean, effort?: Effort) => object> = {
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

export const thinkingFields = (vendor: ModelProvider['thinking'] = 'none', thinks: boolean, effort?: Effort) =>
  THINKING_FIELDS[vendor](thinks, effort)

/** The body of a request to a model. `mend` changes it in place, but never a message within it. */
export interface CompletionRequest {
  model?: string
  stream?: boolean
  messages: CompletionMessage[]
  [field: string]: unknown
}

/** Removes fields; returns false if there were none. All fixes below return whether they changed anything. */
const removeFields =
  (...fields: string[]) =>
  (body: CompletionRequest) => {
    const found = fields.filter(field => body[field] !== undefined)
    for (const field of found) delete body[field]
    return found.length > 0
  }

const raiseEffort = (body: CompletionRequest) => {
  if (!['low', 'medium'].includes(body.reasoning_effort as string)) return false
  body.reasoning_effort = 'high'
  return true
}

/** Some models call tools only with reasoning explicitly off, even if nobody asked for it. */
const disableReasoning = (body: CompletionRequest) => {
  if (!body.tools || body.reasoning_effort !== undefined) return false
  body.reasoning_effort = 'none'
  return true
}

/** Some models don't stream, for example to accounts that their vendor hasn't verified, and some only stream. */
const toggleStream = (body: CompletionRequest) => {
  body.stream = !body.stream
  delete body.stream_options
  return true
}

const changeMessages =
  (change: (messages: CompletionMessage[]) => CompletionMessage[]) => (body: CompletionRequest) => {
    const { length } = body.messages
    body.messages = change(body.messages)
    return body.messages.length < length
  }

const changeEachMessage = (change: (message: CompletionMessage) => CompletionMessage) => (body: CompletionRequest) => {
  const before = body.messages
  body.messages = before.map(change)
  return body.messages.some((message, at) => message !== before[at])
}

/** Adds empty reasoning to answers that have none, such as those of another model: some APIs insist on the field. */
const withReasoningField = (message: CompletionMessage): CompletionMessage =>
  message.role === 'assistant' && message.reasoning_content === undefined
    ? { ...message, reasoning_content: '' }
    : message

const KNOWN_FIELDS = ['role', 'content', 'tool_calls', 'tool_call_id', 'name']

const withKnownFields = (message: CompletionMessage): CompletionMessage =>
  Object.keys(message).every(name => KNOWN_FIELDS.includes(name))
    ? message
    : (Object.fromEntries(Object.entries(message).filter(([name]) => KNOWN_FIELDS.includes(name))) as CompletionMessage)

const withText = (message: CompletionMessage): CompletionMessage =>
  message.content == null ? { ...message, content: '' } : message

const withoutPictures = (message: CompletionMessage): CompletionMessage => {
  const { content } = message
  if (!Array.isArray(content) || !content.some(({ type }) => type === 'image_url')) return message
  const text = content.map(part => contentText([part])).filter(Boolean)
  return { ...message, content: withUnseenPicturesNote(text.join('\n\n'), 'a API deste modelo não as aceitou') }
}

interface Fix {
  complaint: RegExp
  /** Changes the request, and returns whether there was anything to change. */
  mend(body: CompletionRequest): boolean
}

/** Removes pictures. An API that takes none complains about them, or asks for plain text. */
const WITHOUT_PICTURES: Fix = {
  complaint: /image|multimodal|content|expected a string/i,
  mend: changeEachMessage(withoutPictures),
}

/** Known refusals, each with a change to the request after which it may be accepted. Tried from top to bottom, each once. */
const FIXES: Fix[] = [
  { complaint: /stream.?options|include.?usage/i, mend: removeFields('stream_options') },
  { complaint: /\bstream/i, mend: toggleStream },
  {
    complaint: /(must be|have to be) passed back|reasoning_content.* missing/i,
    mend: changeEachMessage(withReasoningField),
  },
  {
    complaint: /messages?\b.*(reasoning|extra_content|extra inputs|unsupported)/i,
    mend: changeEachMessage(withKnownFields),
  },
  { complaint: /expected a string|content.*\b(null|none)\b/i, mend: changeEachMessage(withText) },
  WITHOUT_PICTURES,
  { complaint: /reasoning.?effort/i, mend: disableReasoning },
  { complaint: /max_tokens/i, mend: removeFields('max_tokens') },
  // Some APIs count `max_tokens` towards the length of the request.
  { complaint: TOO_LONG, mend: removeFields('max_tokens') },
  { complaint: /temperature/i, mend: removeFields('temperature') },
  { complaint: /enable.?search/i, mend: removeFields('enable_search') },
  { complaint: /tool.?choice/i, mend: removeFields('tool_choice') },
  // Some models know only one level of effort.
  { complaint: /reasoning|effort/i, mend: raiseEffort },
  {
    complaint: /reasoning|effort|think|unknown|unrecognized|unsupported|not permitted|invalid/i,
    mend: removeFields('reasoning_effort', 'thinking', 'enable_thinking', 'thinking_budget'),
  },
  { complaint: /\brole|system|alternat|developer/i, mend: changeMessages(alternateRoles) },
  { complaint: /\brole|system|developer/i, mend: changeMessages(withoutSystemMessages) },
]

/**
 * The fixes that worked for each model, so that only its first request is refused. They are kept apart by the request's settings,
 * so that odd settings don't change the requests of others.
 */
const learntFixes = new Map<string, Set<Fix>>()
const MAX_LEARNT = 1000

/**
 * Prepares a request with the fixes learnt for `model`, which names the model and the settings of the request. After a refusal,
 * call `mend` and send the body again.
 */
export const newRequestFixes = (body: CompletionRequest, model: string) => {
  const key = `${model} ${!!body.stream} ${!!body.tools}`
  const applied = new Set(learntFixes.get(key))
  for (const fix of applied) fix.mend(body)
  const tried = new Set(applied)
  let last: { fix: Fix; complaint: string; before: CompletionRequest } | undefined
  return {
    /** Tries the next fix that fits the error; returns false if none is left. */
    mend(status: number, complaint: string) {
      // Servers of open models answer 500 when their template wants other roles or plain text, or can't stream with tools.
      // Gateways answer 404 when they find no model that sees pictures.
      const isRefused = isRoleError(complaint) || /image|multimodal|a string|with stream/i.test(complaint)
      if (![400, 413, 422].includes(status) && !([404, 500].includes(status) && isRefused)) return false
      // The same error again: the last fix didn't help. It is undone, and not learnt.
      if (last?.complaint === complaint) {
        applied.delete(last.fix)
        for (const field in body) delete body[field]
        Object.assign(body, last.before)
      }
      const before = { ...body }
      const fix = FIXES.find(one => !tried.has(one) && one.complaint.test(complaint) && one.mend(body))
      if (!fix) return false
      tried.add(fix)
      applied.add(fix)
      last = { fix, complaint, before }
      return true
    },
    /** Whether the pictures had to be left out. */
    omitsPictures: () => applied.has(WITHOUT_PICTURES),
    /** Learns the fixes once the model has accepted. Nothing is learnt from a refused picture: the next may be fine. */
    learn() {
      if (applied.size && !applied.has(WITHOUT_PICTURES)) learntFixes.set(key, applied)
      if (learntFixes.size > MAX_LEARNT) learntFixes.delete(learntFixes.keys().next().value!)
    },
  }
}
