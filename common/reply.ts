import { type CallPiece, newCalls, type ToolCall } from './calls'
import type { Completion, Turn } from './completions'
import { isRecord } from './record'
import { DONE, newRecords } from './records'
import { newWords } from './thoughts'

/* What models answer, whichever way their APIs tell it: the one place that knows how those differ. */

type Fields = Record<string, unknown>

/** What an API counted. */
interface Usage {
  prompt_tokens?: number
  completion_tokens?: number
  total_tokens?: number
  prompt_tokens_details?: { cached_tokens?: number } | null
  [field: string]: unknown
}

/** What one record adds to an answer. */
export interface Piece {
  /** Also what a model says when it refuses. Thoughts may still stand in front of it. */
  text: string
  thoughts: string
  calls: CallPiece[]
  /** The model's message as far as this record has it. */
  said: Fields
  usage?: Usage
  /** Why the answer ends here, in the API's own word. */
  end?: string
  /** The model itself speaks, if only to say nothing. */
  isSpoken: boolean
  /** The record complains, and is no piece at all. */
  isComplaint: boolean
}

/** Plain text, or the parts of a list that hold some: those of the answer, or of the thoughts that stand beside it. */
export const wordsIn = (content: unknown, kind: 'text' | 'thinking' = 'text'): string => {
  if (typeof content === 'string') return kind === 'text' ? content : ''
  if (!Array.isArray(content)) return ''
  return content.map(part => wordsIn(isRecord(part) ? part[kind] : null)).join('')
}

const BACK = ['reasoning_content', 'reasoning', 'reasoning_details', 'thinking', 'extra_content']

const complains = ({ error, object, base_resp }: Fields) =>
  !!error || object === 'error' || (isRecord(base_resp) && !!base_resp.status_code)

const choiceIn = ({ choices }: Fields): Fields => (Array.isArray(choices) && isRecord(choices[0]) ? choices[0] : {})

/** Reads the records of one answer, be they pieces of a stream or the whole of it. */
export const newReader = () => {
  const callOf = newCalls()
  return (said: unknown): Piece | null => {
    // Some put a complaint into a list.
    const record = Array.isArray(said) ? said[0] : said
    if (!isRecord(record)) return null
    const choice = choiceIn(record)
    const { delta, message, finish_reason: end } = choice
    const told = isRecord(delta) ? delta : isRecord(message) ? message : {}
    const { content, refusal, reasoning, reasoning_content, thinking, tool_calls, function_call } = told
    const thoughts =
      wordsIn(reasoning_content) || wordsIn(reasoning) || wordsIn(isRecord(thinking) ? thinking.content : thinking)
    const asked = Array.isArray(tool_calls) ? tool_calls : function_call ? [{ function: function_call }] : []
    return {
      text: wordsIn(content) || wordsIn(refusal),
      thoughts: thoughts + wordsIn(content, 'thinking'),
      calls: asked.map(callOf).filter(call => !!call),
      said: told,
      usage: isRecord(record.usage) ? record.usage : undefined,
      end: typeof end === 'string' && end ? end : isRecord(message) ? 'stop' : undefined,
      isSpoken: Object.keys(choice).length > 0,
      isComplaint: complains(record) || complains(choice) || end === 'error',
    }
  }
}

/** The fields of a record whose text comes in pieces. Others, such as signatures, come whole. */
const GROWING = ['text', 'summary', 'content']

/**
 * What came before and what comes now: a text goes on, and so do a record and the last part of a list. They grow in place, since
 * an API may send as many pieces as it likes.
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

/** Adds what came later to what a vendor wants back. */
export const addTo = (fields: Fields, more: Fields) => {
  for (const name in more) fields[name] = Object.hasOwn(fields, name) ? joined(fields[name], more[name]) : more[name]
}

/** An answer as far as it has come. */
export interface Reply {
  text: string
  thoughts: string
  calls: ToolCall[]
  /** What its vendor wants to have back with the next question, and may refuse it without. */
  back: Fields
  usage: Usage | null
  /** Why it ended, in the API's own word; null as long as it says nothing of an end. */
  end: string | null
}

/** Puts an answer together from its records while they come. */
export const newReading = () => {
  const read = newReader()
  const words = newWords()
  const beside = { thoughts: '' }
  const reply: Reply = { text: '', thoughts: '', calls: [], back: {}, usage: null, end: null }
  const tell = () => {
    reply.text = words.text()
    reply.thoughts = beside.thoughts + words.thoughts()
  }
  return {
    reply,
    /** Takes a record in, unless it is a complaint, and gives what it said. */
    take(record: unknown): Piece | null {
      if (record === DONE) reply.end ??= 'stop'
      const piece = read(record)
      if (!piece || piece.isComplaint) return piece
      beside.thoughts += piece.thoughts
      if (piece.text) words.add(piece.text, !!beside.thoughts)
      if (piece.text || piece.thoughts) tell()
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
    /** Nothing more comes. */
    finish() {
      words.end()
      tell()
    },
  }
}

/** The message with which a model hears its own answer again. */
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
 * Puts an answer together in the form in which APIs give whole ones, be it that or a stream. It has no choices where nobody
 * answered. A record that complains in its place is given as it is.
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
    /** Takes the next piece, and tells whether it was the last: some keep their connection open. */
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

/** Characters of an answer that are read at once. */
const SOME = 16 * 1024

/** The same for one that is all there. Stops after each piece. */
export function* readWhole(text: string, read?: (json: string) => unknown): Generator<void, Whole> {
  const whole = newWhole(read)
  for (let at = 0; at < text.length && !whole.add(text.slice(at, at + SOME)); at += SOME) yield
  return whole.end()
}
