import type { IncomingMessage } from 'node:http'
import type { CodeProvider, EngineError, EngineEvent, OfTurn } from '../../../common/coding'
import { dataOf, linesIn } from '../../../common/lines'
import { newId } from '../id'
import { type Models, piecesOf, readText } from '../models'
import { type Session, type ToolCall, turnOf } from './session'
import type { HarnessSettings } from './settings'

const MAX_TOKENS = 8192
/** Calls of one reply that are heard; the model learns of no others. It has hardly words for more. */
const MOST_CALLS = 200

/** What a model said and wants done. */
export interface Reply {
  content: string
  /** What led to it, of vendors that want to have it back. */
  reasoning_content: string
  tool_calls: ToolCall[]
  /** It had more to say than it may at once: its last call may be cut. */
  isFull: boolean
  usage: Usage | null
  /** Milliseconds from the question to the first word. */
  ttft: number | null
}

interface Usage {
  prompt_tokens?: number
  completion_tokens?: number
  prompt_tokens_details?: { cached_tokens?: number } | null
}

interface Chunk {
  error?: string | Partial<EngineError>
  usage?: Usage | null
  choices?: {
    delta?: {
      content?: string | null
      reasoning_content?: string | null
      reasoning?: string | null
      tool_calls?: ({ index?: number } & Partial<ToolCall>)[] | null
    }
    finish_reason?: string | null
  }[]
}

export interface Question {
  model: string
  messages: object[]
  /** None obliges the model to finish with what it has. */
  tools?: object[]
}

/** How each vendor's models are told how hard to think. */
const thinkingFor = (provider: CodeProvider | null, effort: HarnessSettings['esforco']) => {
  const type = effort === 'low' ? 'disabled' : 'enabled'
  if (provider?.thinking === 'qwen') return { enable_thinking: effort !== 'low' }
  if (provider?.thinking === 'deepseek')
    return { thinking: { type }, ...(effort !== 'low' && { reasoning_effort: effort }) }
  return effort === 'high' ? {} : { reasoning_effort: effort }
}

const parsed = (text: string): Chunk | null => {
  try {
    const read = JSON.parse(text)
    return typeof read === 'object' ? read : null
  } catch {
    return null
  }
}

const failureOf = (error: Chunk['error'], otherwise: string) => {
  const { message, words } = typeof error === 'object' ? error : { message: error }
  return Object.assign(new Error((message || otherwise).slice(0, 600)), { words })
}

/** An API's refusal, in its own words. */
const refusalIn = async (answer: IncomingMessage) => {
  const text = await readText(answer)
  return failureOf(parsed(text)?.error, text || `erro ${answer.statusCode}`)
}

/** Puts a reply together while it comes, and tells it piece by piece. */
const newReading = (turn: OfTurn, tell: (event: EngineEvent) => void) => {
  const began = performance.now()
  // The page keeps conversations for years: no part may ever take another's place there.
  const part = { ...turn, assistantMessageID: newId('hmsg') }
  const text = { ...part, textID: 't0' }
  const speaks = (delta: string): EngineEvent => ({ type: 'session.next.text.delta', data: { ...text, delta } })
  const reply: Reply = {
    content: '',
    reasoning_content: '',
    tool_calls: [],
    isFull: false,
    usage: null,
    ttft: null,
  }

  /** What it thinks, in pieces: it may speak in between. Only the last one may still grow. */
  const thoughts: string[] = []
  let isThinking = false
  const thinks = (delta: string, at = thoughts.length - 1): EngineEvent => ({
    type: 'session.next.reasoning.delta',
    data: { ...part, reasoningID: `r${at}`, delta },
  })
  const ended = (text: string, at: number): EngineEvent => ({
    type: 'session.next.reasoning.ended',
    data: { ...part, reasoningID: `r${at}`, text },
  })
  const endThought = () => {
    if (!isThinking) return
    isThinking = false
    tell(ended(thoughts.at(-1)!, thoughts.length - 1))
  }

  /** Calls by the numbers that the API gives them, which may be any. */
  const numbered = new Map<number, ToolCall>()
  const take = ({ index, ...piece }: { index?: number } & Partial<ToolCall>) => {
    const last = reply.tool_calls.at(-1)
    // Some vendors send each call whole, and number none.
    const isNext = !!piece.id && last?.id !== piece.id
    let slot = index !== undefined ? numbered.get(index) : isNext ? undefined : last
    if (!slot) {
      if (reply.tool_calls.length === MOST_CALLS) return
      slot = { id: '', type: 'function', function: { name: '', arguments: '' } }
      reply.tool_calls.push(slot)
      if (index !== undefined) numbered.set(index, slot)
    }
    const { name = '', arguments: written = '' } = piece.function ?? {}
    Object.assign(slot, piece, {
      id: piece.id || slot.id,
      type: 'function',
      function: { ...slot.function, name: slot.function.name + name, arguments: slot.function.arguments + written },
    })
  }
  return {
    reply,
    read({ usage, choices, error }: Chunk) {
      if (error) throw failureOf(error, 'A resposta da API parou no meio.')
      reply.usage = usage ?? reply.usage
      const { delta, finish_reason } = choices?.[0] ?? {}
      if (finish_reason === 'length') reply.isFull = true
      if (!delta) return
      const reasoning = delta.reasoning_content ?? delta.reasoning
      if (reasoning || delta.content) reply.ttft ??= Math.round(performance.now() - began)
      if (reasoning) {
        if (!isThinking) {
          isThinking = true
          thoughts.push('')
          tell({ type: 'session.next.reasoning.started', data: turn })
        }
        thoughts.push(thoughts.pop() + reasoning)
        reply.reasoning_content += delta.reasoning_content ?? ''
        tell(thinks(reasoning))
      }
      if (delta.content || delta.tool_calls?.length) endThought()
      if (delta.content) {
        reply.content += delta.content
        tell(speaks(delta.content))
      }
      delta.tool_calls?.forEach(take)
    },
    soFar() {
      const { content } = reply
      const last = isThinking ? thoughts.length - 1 : -1
      const thought = thoughts.map((text, at) => (at === last ? thinks : ended)(text, at))
      return [...thought, ...(content ? [speaks(content)] : [])]
    },
    end() {
      const { content } = reply
      endThought()
      if (content) tell({ type: 'session.next.text.ended', data: { ...text, text: content } })
    },
  }
}

const read = async (answer: IncomingMessage, take: (chunk: Chunk) => void) => {
  for await (const line of linesIn(piecesOf(answer))) {
    // A server that doesn't stream answers whole.
    const chunk = parsed(dataOf(line) || line)
    if (chunk) take(chunk)
  }
}

interface Asking {
  models: Models
  provider: CodeProvider | null
  effort: HarnessSettings['esforco']
  session: Session
  tell: (event: EngineEvent) => void
  signal: AbortSignal
}

/** Asks a model. What it said before something failed stands in the reply too, beside the `failure`. */
export const askModel = async (
  { model, messages, tools }: Question,
  { models, provider, effort, session, tell, signal }: Asking,
): Promise<{ reply: Reply; failure?: Error & { code?: string; status?: number } }> => {
  const { reply, read: take, soFar, end } = newReading(turnOf(session), tell)
  const body = {
    model,
    messages,
    max_tokens: MAX_TOKENS,
    stream: true,
    ...(tools?.length && { tools, tool_choice: 'auto' }),
  }
  const ask = async (more: object) => {
    const answer = await models.post('/v1/chat/completions', JSON.stringify({ ...body, ...more }), signal)
    if (answer.statusCode! >= 300) throw Object.assign(await refusalIn(answer), { status: answer.statusCode })
    return answer
  }
  session.saying = soFar
  try {
    const more = {
      ...thinkingFor(provider, effort),
      ...(models.isLocal && { stream_options: { include_usage: true } }),
    }
    const answer = await ask(more).catch(error => {
      // Servers differ in what they know beyond the conversation itself.
      const isAboutThem = error.status === 400 || /\b400\b|thinking|reasoning|invalid/i.test(error.message)
      if (signal.aborted || !isAboutThem || !Object.keys(more).length) throw error
      return ask({})
    })
    await read(answer, take)
    return { reply }
  } catch (failure) {
    return { reply, failure: failure as Error }
  } finally {
    session.saying = () => []
    end()
  }
}
