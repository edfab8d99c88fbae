import { type CallPiece, newCallPieceReader, type ToolCall } from './calls'
import type { Completion, CompletionMessage } from './completions'
import { isRecord } from './record'
import { DONE, newRecordParser } from './record-parser'
import { newThoughtSplitter } from './thoughts'

/* Model APIs differ in how they answer. This file turns all their answers into one form. */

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
  message: Fields
  usage?: Usage
  /** Set where the answer ends: the API's own `finish_reason`, or 'stop' for a whole answer without one. */
  finishReason?: string
  /** Whether the record is from the model, even if it says nothing. */
  isFromModel: boolean
  /** Whether the record is an error. */
  isError: boolean
}

/** The text in a message's `content`, a string or a list of parts; with 'thinking', the reasoning among the parts. */
export const contentText = (content: unknown, kind: 'text' | 'thinking' = 'text'): string => {
  if (typeof content === 'string') return kind === 'text' ? content : ''
  if (!Array.isArray(content)) return ''
  return content.map(part => contentText(isRecord(part) ? part[kind] : null)).join('')
}

const SENT_BACK_FIELDS = ['reasoning_content', 'reasoning', 'reasoning_details', 'thinking', 'extra_content']

const hasError = ({ error, object, base_resp }: Fields) =>
  !!error || object === 'error' || (isRecord(base_resp) && !!base_resp.status_code)

const choiceIn = ({ choices }: Fields): Fields => (Array.isArray(choices) && isRecord(choices[0]) ? choices[0] : {})

/** Returns a function that reads the records of one answer, streamed or whole. */
export const newPieceReader = () => {
  const readCall = newCallPieceReader()
  return (received: unknown): Piece | null => {
    // Some APIs put an error into a list.
    const record = Array.isArray(received) ? received[0] : received
    if (!isRecord(record)) return null
    const choice = choiceIn(record)
    const { delta, message, finish_reason: reason } = choice
    const modelMessage = isRecord(delta) ? delta : isRecord(message) ? message : {}
    const { content, refusal, reasoning, reasoning_content, thinking, tool_calls, function_call } = modelMessage
    const thoughts =
      contentText(reasoning_content) ||
      contentText(reasoning) ||
      contentText(isRecord(thinking) ? thinking.content : thinking)
    const rawCalls = Array.isArray(tool_calls) ? tool_calls : function_call ? [{ function: function_call }] : []
    return {
      text: contentText(content) || contentText(refusal),
      thoughts: thoughts + contentText(content, 'thinking'),
      calls: rawCalls.map(readCall).filter(call => !!call),
      message: modelMessage,
      usage: isRecord(record.usage) ? record.usage : undefined,
      finishReason: typeof reason === 'string' && reason ? reason : isRecord(message) ? 'stop' : undefined,
      isFromModel: Object.keys(choice).length > 0,
      isError: hasError(record) || hasError(choice) || reason === 'error',
    }
  }
}

/** The fields whose text is streamed in pieces. All others, such as signatures, come whole. */
const STREAMED_FIELDS = ['text', 'summary', 'content']

/**
 * Appends a streamed piece to what came before. Objects and lists are changed in place, so that the cost stays linear however
 * many pieces an API sends.
 */
const append = (before: unknown, more: unknown): unknown => {
  if (typeof before === 'string' && typeof more === 'string') return before + more
  if (Array.isArray(before) && Array.isArray(more)) {
    for (const part of more) {
      const last = before.at(-1)
      const isMore = isRecord(part) && isRecord(last) && part.type === last.type && part.index === last.index
      if (isMore && STREAMED_FIELDS.some(name => name in part)) append(last, part)
      else before.push(part)
    }
    return before
  }
  if (!isRecord(before) || !isRecord(more)) return more
  for (const name in more) before[name] = STREAMED_FIELDS.includes(name) ? append(before[name], more[name]) : more[name]
  return before
}

/** Merges later pieces into the fields that a vendor wants back. */
export const mergeFields = (fields: Fields, more: Fields) => {
  for (const name in more) fields[name] = Object.hasOwn(fields, name) ? append(fields[name], more[name]) : more[name]
}

/** An answer, as far as it has arrived. */
export interface Reply {
  text: string
  thoughts: string
  calls: ToolCall[]
  /** Fields that the vendor expects back with the next request, and may refuse it without. */
  back: Fields
  usage: Usage | null
  /** The API's own `finish_reason`, or 'stop' if it gives none; null until the answer has ended. */
  finishReason: string | null
}

/** Assembles an answer from its records as they arrive. */
export const newReplyBuilder = () => {
  const read = newPieceReader()
  const splitter = newThoughtSplitter()
  const separate = { thoughts: '' }
  const reply: Reply = { text: '', thoughts: '', calls: [], back: {}, usage: null, finishReason: null }
  const update = () => {
    reply.text = splitter.text()
    reply.thoughts = separate.thoughts + splitter.thoughts()
  }
  return {
    reply,
    /** Adds a record to the answer, unless it is an error, and returns what it contains. */
    take(record: unknown): Piece | null {
      if (record === DONE) reply.finishReason ??= 'stop'
      const piece = read(record)
      if (!piece || piece.isError) return piece
      separate.thoughts += piece.thoughts
      if (piece.text) splitter.add(piece.text, !!separate.thoughts)
      if (piece.text || piece.thoughts) update()
      for (const { index, id, type, function: called, ...more } of piece.calls) {
        if (id && type) reply.calls.push({ ...more, id, type, function: called as ToolCall['function'] })
        else {
          mergeFields(reply.calls[index], more)
          mergeFields(reply.calls[index].function, called)
        }
      }
      for (const name of SENT_BACK_FIELDS)
        if (piece.message[name] != null) reply.back[name] = append(reply.back[name], piece.message[name])
      reply.usage = piece.usage ?? reply.usage
      reply.finishReason ??= piece.finishReason ?? null
      return piece
    },
    /** Call it at the end of the response. */
    finish() {
      splitter.end()
      update()
    },
  }
}

/** The answer as a message of the next request. */
const messageOf = ({ text, back, calls }: Reply): CompletionMessage => ({
  role: 'assistant',
  content: text,
  ...back,
  ...(calls.length && { tool_calls: calls }),
})

interface CompletionResult {
  completion?: Completion
  complaint?: unknown
}

/**
 * Assembles a response, streamed or not, into the form that whole ones have. It has no `choices` if the model said nothing. An
 * error is returned as it is.
 */
export const newCompletionBuilder = (read?: (json: string) => unknown) => {
  const records = newRecordParser(read)
  const replyBuilder = newReplyBuilder()
  const { reply } = replyBuilder
  let first: unknown
  let complaint: unknown
  let isOver = false
  const take = (record: unknown) => {
    if (isOver) return
    if (replyBuilder.take(record)?.isError) complaint = record
    isOver = !!complaint || record === DONE
    first ??= record
  }
  return {
    /** Adds a piece, and returns whether it was the last: some APIs don't close the connection. */
    add(piece: string) {
      records.add(piece).forEach(take)
      return isOver
    },
    end(): CompletionResult {
      records.end().forEach(take)
      if (complaint) return { complaint }
      replyBuilder.finish()
      const wholeMessage = isRecord(first) ? choiceIn(first).message : undefined
      const usage = reply.usage ?? undefined
      if (!wholeMessage && !reply.finishReason && !reply.text && !reply.calls.length) return { completion: { usage } }
      const message = messageOf(reply)
      if (isRecord(wholeMessage)) {
        const { tool_calls: _, function_call: __, ...fields } = wholeMessage
        Object.assign(message, fields, fields.content == null && reply.text && { content: reply.text })
      }
      return { completion: { choices: [{ message, finish_reason: reply.finishReason }], usage } }
    },
  }
}

/** How many characters are read at once. */
const CHUNK_CHARS = 16 * 1024

/** Reads a complete response. Yields after each piece, so that the caller can let other work in between. */
export function* readResponseText(text: string, read?: (json: string) => unknown): Generator<void, CompletionResult> {
  const builder = newCompletionBuilder(read)
  for (let at = 0; at < text.length && !builder.add(text.slice(at, at + CHUNK_CHARS)); at += CHUNK_CHARS) yield
  return builder.end()
}
