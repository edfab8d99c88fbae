import { withRemark } from '../content/fences'
import { t } from '../kernel/language'
import type { ChatMessage } from '../threads/message'

/** What has arrived of a reply. */
export interface Reply {
  text: string
  reasoning: string
  /** What the service consulted on the web and in the knowledge base; the last list of each kind counts. */
  sources: ChatMessage['sources'] | null
  knowledge: ChatMessage['knowledge'] | null
}

interface Line {
  velmora_sources?: Reply['sources']
  velmora_knowledge?: Reply['knowledge']
  /** Ollama calls the reasoning just that. */
  choices?: {
    delta?: { content?: string; reasoning_content?: string; reasoning?: string }
    finish_reason?: string | null
  }[]
  error?: string | { message?: string }
}

const PREFIX = 'data: '
const LAST = '[DONE]'

const cutOff = () => new Error(t('A resposta foi cortada no meio'))

const parsed = (payload: string): Line | null => {
  try {
    return JSON.parse(payload)
  } catch {
    return null
  }
}

/**
 * Reads a streamed reply into `reply`, and tells after every piece which text grew. Lines that it doesn't know are
 * passed over. A stream that ends without saying so was cut off, and fails.
 */
export const readStream = async (
  body: ReadableStream<Uint8Array>,
  reply: Reply,
  grew: (what: 'text' | 'reasoning', piece: string) => void,
) => {
  let complete = false
  let isFull = false
  const take = (line: string) => {
    const payload = line.trim()
    if (!payload.startsWith(PREFIX)) return
    if (payload.slice(PREFIX.length) === LAST) {
      complete = true
      return
    }
    const record = parsed(payload.slice(PREFIX.length))
    if (record?.error) {
      const text = typeof record.error === 'string' ? record.error : record.error.message
      throw text ? new Error(text) : cutOff()
    }
    if (record?.velmora_sources?.length) reply.sources = record.velmora_sources
    else if (record?.velmora_knowledge?.length) reply.knowledge = record.velmora_knowledge
    const choice = record?.choices?.[0]
    if (choice?.finish_reason) complete = true
    // The model had more to say than it may at once.
    if (choice?.finish_reason === 'length') isFull = true
    const { content, reasoning, reasoning_content: thought = reasoning } = choice?.delta ?? {}
    if (thought) {
      reply.reasoning += thought
      grew('reasoning', thought)
    }
    if (content) {
      reply.text += content
      grew('text', content)
    }
  }

  const reader = body.getReader()
  const decoder = new TextDecoder()
  let rest = ''
  for (;;) {
    const { done, value } = await reader.read().catch(error => {
      throw error.name === 'AbortError' ? error : cutOff()
    })
    if (done) break
    const lines = (rest + decoder.decode(value, { stream: true })).split('\n')
    rest = lines.pop()!
    for (const line of lines) take(line)
  }
  if (rest.trim() === PREFIX + LAST) complete = true
  if (!complete) throw cutOff()
  if (!isFull || !reply.text.trim()) return
  const { length } = reply.text
  reply.text = withRemark(reply.text, `*${t('Resposta interrompida.')}*`)
  grew('text', reply.text.slice(length))
}
