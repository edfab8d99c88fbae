import { type Cut, cutBy } from '../../common/cut'
import { dataOf, linesIn, textIn } from '../../common/lines'
import { THINKS, THOUGHT } from '../../common/thoughts'
import { failure, t } from '../kernel/language'
import type { ChatMessage } from '../threads/message'

/** What has arrived of a reply. */
export interface Reply {
  text: string
  reasoning: string
  cut: Cut | null
  /** What the service consulted on the web and in the knowledge base; the last list of each kind counts. */
  sources: ChatMessage['sources'] | null
  knowledge: ChatMessage['knowledge'] | null
}

export const newReply = (): Reply => ({ text: '', reasoning: '', cut: null, sources: null, knowledge: null })

interface Line {
  velmora_sources?: Reply['sources']
  velmora_knowledge?: Reply['knowledge']
  /** Ollama calls the reasoning just that. */
  choices?: {
    delta?: { content?: string; reasoning_content?: string; reasoning?: string }
    finish_reason?: string | null
  }[]
  /** Words of the service with their values, or the record of a local server. */
  error?: string | { message?: string }
  values?: Record<string, string | number>
}

const LAST = '[DONE]'

export const cutOff = () => failure('A resposta foi cortada no meio')

const parsed = (payload: string): Line | null => {
  try {
    return JSON.parse(payload)
  } catch {
    return null
  }
}

/**
 * Reads a streamed reply into `reply`, and tells after every piece which text grew. Lines that it doesn't know are
 * passed over, but `heard`. The end of the stream is the end of the reply, unless the connection was cut or nothing had come.
 */
export const readStream = async (
  body: ReadableStream<Uint8Array>,
  reply: Reply,
  grew: (what: 'text' | 'reasoning') => void,
  heard = () => {},
) => {
  let isComplete = false
  /** All that the model wrote, and where in it the reply begins: behind its thoughts, once they are over. */
  let written = ''
  let begin = -1

  const write = (content: string) => {
    written += content
    if (begin < 0) {
      const thinks = written.match(THINKS)?.[0]
      // The tag may still be on its way.
      if (!thinks && '<think>'.startsWith(written.trim())) return
      const end = thinks ? written.indexOf(THOUGHT) : 0
      if (thinks) {
        reply.reasoning = written.slice(thinks.length, end < 0 ? undefined : end)
        grew('reasoning')
      }
      if (end < 0) return
      begin = thinks ? end + THOUGHT.length : 0
    }
    reply.text = written.slice(begin)
    if (reply.text) grew('text')
  }

  /** Answers whether it was a whole line. */
  const take = (line: string) => {
    const payload = dataOf(line)
    if (payload === LAST) isComplete = true
    if (!payload || payload === LAST) return true
    const record = parsed(payload)
    if (record?.error) {
      const { error, values } = record
      const text = typeof error === 'string' ? t(error, values) : error.message
      throw text ? new Error(text) : cutOff()
    }
    if (record?.velmora_sources?.length) reply.sources = record.velmora_sources
    else if (record?.velmora_knowledge?.length) reply.knowledge = record.velmora_knowledge
    const choice = record?.choices?.[0]
    if (choice?.finish_reason) isComplete = true
    reply.cut ??= cutBy(choice?.finish_reason)
    const { content, reasoning, reasoning_content: thought = reasoning } = choice?.delta ?? {}
    if (thought) {
      reply.reasoning += thought
      grew('reasoning')
    }
    if (content) write(content)
    return !!record
  }

  const pieces = async function* () {
    for await (const piece of textIn(body, error => (error.name === 'AbortError' ? error : cutOff()))) {
      heard()
      yield piece
    }
  }
  let isWhole = true
  for await (const line of linesIn(pieces())) isWhole = take(line)
  if (!isComplete && !(isWhole && reply.text)) throw cutOff()
}
