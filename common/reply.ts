import { type CallPiece, newCalls, type ToolCall } from './calls'
import type { Completion, Turn } from './completions'
import { isRecord } from './record'
import { DONE, newRecords } from './records'
import { newWords } from './thoughts'

/* The only place that knows how APIs differ in their answers. */

type Fields = Record<string, unknown>

/** The tokens that an API counted. */
interface Usage {
  prompt_tokens?: number
  completion_tokens?: number
  total_tokens?: number
  prompt_tokens_details?: { cached_tokens?: number } | null
  [field: string]: unknown
}

/** What one record of a response adds to the answer. */
export interface Piece {
  /** The text, or the model's refusal. It may still begin with reasoning between `<think>` tags. */
  text: string
  thoughts: string
  calls: CallPiece[]
  /** The model's message in this record, as the API sent it. */
  said: Fields
  usage?: Usage
  /** Set where the answer ends: the API's own `finish_reason`. */
  end?: string
  /** Whether the record is from the model, even if it says nothing. */
  isSpoken: boolean
  /** Whether the record is an error. */
  isComplaint: boolean
}

/** The text in a message's `content`, a string or a list of parts; with 'thinking', the reasoning among the parts. */
export const wordsIn = (content: unknown, kind: 'text' | 'thinking' = 'text'): string => {
  if (typeof content === 'string') return kind === 'text' ? content : ''
  if (!Array.isArray(content)) return ''
  return content.map(part => wordsIn(isRecord(part) ? part[kind] : null)).join('')
}

const BACK = ['reasoning_content', 'reasoning', 'reasoning_details', 'thinking', 'extra_content']

const complains = ({ error, object, base_resp }: Fields) =>
  !!error || object === 'error' || (isRecord(base_resp) && !!base_resp.status_code)

const choiceIn = ({ choices }: Fields): Fields => (Array.isArray(choices) && isRecord(choices[0]) ? choices[0] : {})

/** Returns a function that reads the records of one answer, streamed or whole. */
export const newReader = () => {
  const callOf = newCalls()
  return (said: unknown): Piece | null => {
    // Some APIs put an error into a list.
    const record = Array.isArray(said) ? said[0] : said
    if (!isRecord(record)) return null
    const choice = choiceIn(record)
    const { delta, message, finish_reason: end } = choice
    const told = isRecord(delta) ? delta : isRecord(message) ? message : {}
    const { content, refusal, reasoning, reasoning_content, thinking, tool_calls, function_call } = told
    const thoughts =
      wordsIn(reasoning_content) || wordsIn(reasoning) || wordsIn(isRecord(thinking) ? thinking.content : thinking)
    const rawCalls = Array.isArray(tool_calls) ? tool_calls : function_call ? [{ function: function_call }] : []
    return {
      text: wordsIn(content) || wordsIn(refusal),
      thoughts: thoughts + wordsIn(content, 'thinking'),
      calls: rawCalls.map(callOf).filter(call => !!call),
      said: told,
      usage: isRecord(record.usage) ? record.usage : undefined,
      end: typeof end === 'string' && end ? end : isRecord(message) ? 'stop' : undefined,
      isSpoken: Object.keys(choice).length > 0,
      isComplaint: complains(record) || complains(choice) || end === 'error',
    }
  }
}

/** The fields whose text is streamed in pieces. All others, such as signatures, come whole. */
const GROWING = ['text', 'summary', 'content']

/**
 * Appends a streamed piece to what came before. Objects and lists are changed in place, so that the cost stays linear however
 * many pieces an API sends.
 */
const joined = (before: unknown, more: unknown): unknown => {
  if (typeof before === 'string' && typeof more === 'string') return before + more
  if (Array.isArray(before) && Array.isArray(more)) {
    for (const part of more) {
      const last = before.at(-1)
      const isMore = isRecord(part) && isRecord(last) && part.type === last.type && part.index === last.index
      if (isMore && GROWING.some(name => name in part)) joined(last, part)
      else before.push(part)
    }
    return before
  }
  if (!isRecord(before) || !isRecord(more)) return more
  for (const name in more) before[name] = GROWING.includes(name) ? joined(before[name], more[name]) : more[name]
  return before
}

/** Merges later pieces into the fields that a vendor wants back. */
export const addTo = (fields: Fields, more: Fields) => {
  for (const name in more) fields[name] = Object.hasOwn(fields, name) ? joined(fields[name], more[name]) : more[name]
}

/** An answer, as far as it has arrived. */
export interface Reply {
  text: string
  thoughts: string
  calls: ToolCall[]
  /** Fields that the vendor expects back with the next request, and may refuse it without. */
  back: Fields
  usage: Usage | null
  /** The API's own `finish_reason`; null until the answer has ended. */
  end: string | null
}

/** Assembles an answer from its records as they arrive. */
export const newReading = () => {
  const read = newReader()
  const words = newWords()
  const beside = { thoughts: '' }
  const reply: Reply = { text: '', thoughts: '', calls: [], back: {}, usage: null, end: null }
  const update = () => {
    reply.text = words.text()
    reply.thoughts = beside.thoughts + words.thoughts()
  }
  return {
    reply,
    /** Adds a record to the answer, unless it is an error, and returns what it contains. */
    take(record: unknown): Piece | null {
      if (record === DONE) reply.end ??= 'stop'
      const piece = read(record)
      if (!piece || piece.isComplaint) return piece
      beside.thoughts += piece.thoughts
      if (piece.text) words.add(piece.text, !!beside.thoughts)
      if (piece.text || piece.thoughts) update()
      for (const { index, id, type, function: called, ...more } of piece.calls) {
        if (id && type) reply.calls.push({ ...more, id, type, function: called as ToolCall['function'] })
        else {
          addTo(reply.calls[index], more)
          addTo(reply.calls[index].function, called)
        }
      }
      for (const name of BACK)
        if (piece.said[name] != null) reply.back[name] = joined(reply.back[name], piece.said[name])
      reply.usage = piece.usage ?? reply.usage
      reply.end ??= piece.end ?? null
      return piece
    },
    /** Call it at the end of the response. */
    finish() {
      words.end()
      update()
    },
  }
}

/** The answer as a message of the next request. */
const messageOf = ({ text, back, calls }: Reply): Turn => ({
  role: 'assistant',
  content: text,
  ...back,
  ...(calls.length && { tool_calls: calls }),
})

interface Whole {
  completion?: Completion
  complaint?: unknown
}

/**
 * Assembles a response, streamed or not, into the form that whole ones have. It has no `choices` if the model said nothing. An
 * error is returned as it is.
 */
export const newWhole = (read?: (json: string) => unknown) => {
  const records = newRecords(read)
  const reading = newReading()
  const { reply } = reading
  let first: unknown
  let complaint: unknown
  let isOver = false
  const take = (record: unknown) => {
    if (isOver) return
    if (reading.take(record)?.isComplaint) complaint = record
    isOver = !!complaint || record === DONE
    first ??= record
  }
  return {
    /** Adds a piece, and returns whether it was the last: some APIs don't close the connection. */
    add(piece: string) {
      records.add(piece).forEach(take)
      return isOver
    },
    end(): Whole {
      records.end().forEach(take)
      if (complaint) return { complaint }
      reading.finish()
      const whole = isRecord(first) ? choiceIn(first).message : undefined
      const usage = reply.usage ?? undefined
      if (!whole && !reply.end && !reply.text && !reply.calls.length) return { completion: { usage } }
      const message = messageOf(reply)
      if (isRecord(whole)) {
        const { tool_calls: _, function_call: __, ...said } = whole
        Object.assign(message, said, said.content == null && reply.text && { content: reply.text })
      }
      return { completion: { choices: [{ message, finish_reason: reply.end }], usage } }
    },
  }
}

/** How many characters are read at once. */
const SOME = 16 * 1024

/** Reads a complete response. Yields after each piece, so that the caller can let other work in between. */
export function* readWhole(text: string, read?: (json: string) => unknown): Generator<void, Whole> {
  const whole = newWhole(read)
  for (let at = 0; at < text.length && !whole.add(text.slice(at, at + SOME)); at += SOME) yield
  return whole.end()
}
