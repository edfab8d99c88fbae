import { unseen } from './chat'
import { TOO_LONG, type Turn } from './completions'
import type { ModelProvider } from './models'
import { wordsIn } from './reply'
import { inTurns, isAboutTurns, withoutSystem } from './turns'

/* What models are asked with, whichever way their APIs take it: the one place that knows how those differ. */

type Effort = 'low' | 'medium' | 'high'

/** Each vendor's own fields for thinking, and for how deep it goes where that is said. */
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

/** A request to a model. Its forms change the body in place, and never what its messages hold. */
export interface Body {
  model?: string
  stream?: boolean
  messages: Turn[]
  [field: string]: unknown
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

/** Some models answer only whole, such as to accounts that their vendor hasn't verified, and some only as a stream. */
const otherWay = (body: Body) => {
  body.stream = !body.stream
  delete body.stream_options
  return true
}

/** Puts the messages into a form that more models take; false when they stood in it. */
const reshape = (form: (messages: Turn[]) => Turn[]) => (body: Body) => {
  const { length } = body.messages
  body.messages = form(body.messages)
  return body.messages.length < length
}

/** Changes some of the messages; false when none is meant. */
const rewrite = (form: (message: Turn) => Turn) => (body: Body) => {
  const before = body.messages
  body.messages = before.map(form)
  return body.messages.some((message, at) => message !== before[at])
}

/** An answer of another model, or of the time before this one was asked to think, has no thoughts to give back. */
const withThoughts = (message: Turn): Turn =>
  message.role === 'assistant' && message.reasoning_content === undefined
    ? { ...message, reasoning_content: '' }
    : message

const KNOWN = ['role', 'content', 'tool_calls', 'tool_call_id', 'name']

const asAnybody = (message: Turn): Turn =>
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
  /** Whether there was anything to mend. */
  mend(body: Body): boolean
}

/** An API that takes no pictures says so, or asks for plain text. */
const UNSEEN: Way = { complaint: /image|multimodal|content|expected a string/i, mend: rewrite(withoutPictures) }

/** Models differ in what they refuse; each complaint has its ways of asking again without what it is about. */
const WAYS_OUT: Way[] = [
  { complaint: /stream.?options|include.?usage/i, mend: without('stream_options') },
  { complaint: /\bstream/i, mend: otherWay },
  { complaint: /(must be|have to be) passed back|reasoning_content.* missing/i, mend: rewrite(withThoughts) },
  { complaint: /messages?\b.*(reasoning|extra_content|extra inputs|unsupported)/i, mend: rewrite(asAnybody) },
  { complaint: /expected a string|content.*\b(null|none)\b/i, mend: rewrite(withText) },
  UNSEEN,
  { complaint: /reasoning.?effort/i, mend: callWithoutThought },
  { complaint: /max_tokens/i, mend: without('max_tokens') },
  // Some APIs count the longest answer that may come as a part of the request.
  { complaint: TOO_LONG, mend: without('max_tokens') },
  { complaint: /temperature/i, mend: without('temperature') },
  { complaint: /enable.?search/i, mend: without('enable_search') },
  { complaint: /tool.?choice/i, mend: without('tool_choice') },
  // Some models know only one depth.
  { complaint: /reasoning|effort/i, mend: thinkHard },
  {
    complaint: /reasoning|effort|think|unknown|unrecognized|unsupported|not permitted|invalid/i,
    mend: without('reasoning_effort', 'thinking', 'enable_thinking', 'thinking_budget'),
  },
  { complaint: /\brole|system|alternat|developer/i, mend: reshape(inTurns) },
  { complaint: /\brole|system|developer/i, mend: reshape(withoutSystem) },
]

/**
 * What each model refused before, so that only the first request of a kind takes the longer way. Whoever asks for something
 * odd spoils nothing for others: it is learnt for requests with the same settings alone.
 */
const learnt = new Map<string, Set<Way>>()
const MOST_LEARNT = 1000

/** The forms in which a request may be sent, one after the other, to a model that is known by this name. */
export const newForms = (body: Body, model: string) => {
  const name = `${model} ${!!body.stream} ${!!body.tools}`
  const mended = new Set(learnt.get(name))
  for (const way of mended) way.mend(body)
  const tried = new Set(mended)
  let last: { way: Way; complaint: string; before: Body } | undefined
  return {
    /** Puts the body into another form after a refusal; false where none would help. */
    mend(status: number, complaint: string) {
      // Servers of open models fail at a template that wants other turns or plain text, and at tools in a stream; gateways find
      // no model that sees.
      const isRefused = isAboutTurns(complaint) || /image|multimodal|a string|with stream/i.test(complaint)
      if (![400, 413, 422].includes(status) && !([404, 500].includes(status) && isRefused)) return false
      // What the very same complaint follows has mended nothing, and isn't to be learnt.
      if (last?.complaint === complaint) {
        mended.delete(last.way)
        for (const field in body) delete body[field]
        Object.assign(body, last.before)
      }
      const before = { ...body }
      const way = WAYS_OUT.find(one => !tried.has(one) && one.complaint.test(complaint) && one.mend(body))
      if (!way) return false
      tried.add(way)
      mended.add(way)
      last = { way, complaint, before }
      return true
    },
    /** Whether the pictures stay behind. */
    isUnseen: () => mended.has(UNSEEN),
    /** The model took the request as it is now. Of one picture that it didn't take, nothing is learnt for the next. */
    keep() {
      if (mended.size && !mended.has(UNSEEN)) learnt.set(name, mended)
      if (learnt.size > MOST_LEARNT) learnt.delete(learnt.keys().next().value!)
    },
  }
}
