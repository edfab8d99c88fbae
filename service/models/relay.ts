import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Readable } from 'node:stream'
import type { ModelMessage } from '../../common/chat'
import type { ModelProvider } from '../../common/models'
import { Refusal } from '../api/route'
import { textOf } from './message'
import { readText } from './outside'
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

/** System messages after the conversation join its last question: some models take them at the beginning only. */
const foldReminders = (body: Body) => {
  const begin = body.messages.findIndex(message => message.role !== 'system')
  const asked = body.messages.findLastIndex(message => message.role === 'user')
  if (asked < 0) return
  const reminders = body.messages.filter((message, at) => at > begin && message.role === 'system')
  const text = ['', ...reminders.map(textOf)].join('\n\n')
  const { content } = body.messages[asked]
  const question: ModelMessage = {
    role: 'user',
    content: typeof content === 'string' ? content + text : [...content, { type: 'text', text }],
  }
  body.messages = body.messages
    .map((message, at) => (at === asked ? question : message))
    .filter(message => !reminders.includes(message))
}

/** Models differ in what they refuse; each complaint has its way of asking again without what it is about. */
const WAYS_OUT: { complaint: RegExp; mend: (body: Body) => void }[] = [
  { complaint: /temperature/i, mend: body => void delete body.temperature },
  {
    complaint: /reasoning|thinking/i,
    mend(body) {
      for (const field of ['reasoning_effort', 'thinking', 'enable_thinking', 'thinking_budget']) delete body[field]
    },
  },
  { complaint: /\brole|system/i, mend: foldReminders },
]

/** What each model refused before, so that only the first request to it takes the longer way. */
const learnt = new Map<string, Set<(typeof WAYS_OUT)[number]>>()
const MOST_LEARNT = 1000

/** The vendor's own words, which say best what is wrong with a request; never with a key in them. */
const complaintIn = (text: string, key?: string): string => {
  let said: unknown = text
  try {
    const { error, message, detail } = JSON.parse(text)
    said = error?.message ?? error ?? message ?? detail
  } catch {
    // A page of HTML says nothing that helps.
    if (/^\s*</.test(text)) return ''
  }
  const words = typeof said === 'string' ? said : ''
  return (key ? words.replaceAll(key, '•••') : words).slice(0, 300)
}

const refusalOf = (status: number, complaint: string): Refusal => {
  if (status === 401 || status === 403) {
    return new Refusal(424, 'A API recusou a chave. Confira a chave em Configurações → IA ou escolha outra IA.')
  }
  if (status === 402 || (status === 429 && /quota|balance|billing|credit/i.test(complaint))) {
    return new Refusal(
      429,
      'A conta desta API está sem saldo ou passou da cota. Confira o plano no site do fornecedor.',
    )
  }
  if (status === 429) return new Refusal(429, 'Esta API recebeu pedidos demais. Espere um pouco e tente de novo.')
  if (status === 404 || (status < 500 && /model.*(not (found|exist)|does not exist|unknown)/i.test(complaint))) {
    return new Refusal(424, 'A API não conhece este modelo. Escolha outro modelo ou confira o endereço da API.')
  }
  if (status >= 500) return new Refusal(424, 'A API está com problemas agora ({n}).', { n: status })
  return complaint
    ? new Refusal(400, 'A API recusou o pedido: {texto}', { texto: complaint })
    : new Refusal(400, 'A API recusou o pedido (erro {n}).', { n: status })
}

/** Sends a request to an API and gives its answer once it accepted; a refusal comes in words that help. */
export const askApi = async (
  { provider, key, outside }: UsableApi,
  ask: Ask,
  { silence, signal }: { silence: number; signal?: AbortSignal },
): Promise<IncomingMessage> => {
  const { model, stream, messages, temperature } = ask
  const body: Body = { model, stream, messages, temperature, ...DIALECTS[provider.thinking](ask) }
  if (ask.search && provider.nativeSearch && provider.thinking === 'qwen') body.enable_search = true
  const name = `${provider.id} ${model}`
  const mended = new Set(learnt.get(name))
  for (const way of mended) way.mend(body)
  for (;;) {
    const answer = await outside(provider.baseUrl, { method: 'POST', key, body: JSON.stringify(body), silence, signal })
    const status = answer.statusCode!
    if (status >= 200 && status < 300) {
      if (mended.size) learnt.set(name, mended)
      if (learnt.size > MOST_LEARNT) learnt.delete(learnt.keys().next().value!)
      return answer
    }
    const complaint = complaintIn(await readText(answer), key)
    const way = [400, 422].includes(status) && WAYS_OUT.find(one => !mended.has(one) && one.complaint.test(complaint))
    if (!way) throw refusalOf(status, complaint)
    mended.add(way)
    way.mend(body)
  }
}

const STREAM = {
  'Content-Type': 'text/event-stream; charset=utf-8',
  'Cache-Control': 'no-store',
  // Proxies that collect answers before they pass them on leave this one alone.
  'X-Accel-Buffering': 'no',
}

const nonsense = () =>
  new Refusal(424, 'A API respondeu algo que não é uma conversa. Confira o endereço dela em Configurações → IA.')

const brokenOff = () => new Refusal(424, 'A resposta da API parou no meio.')

/** Plain text, or the text parts of a list. */
const wordsIn = (content: unknown): string =>
  typeof content === 'string'
    ? content
    : Array.isArray(content)
      ? content.map(part => wordsIn((part as { text?: unknown } | null)?.text)).join('')
      : ''

interface Choice {
  delta?: Record<string, unknown>
  message?: Record<string, unknown>
  finish_reason?: string | null
}

const read = (json: string): { error?: unknown; choices?: Choice[] } | null => {
  try {
    return JSON.parse(json)
  } catch {
    return null
  }
}

/** The text of an answer that comes whole. */
export const readWhole = async (answer: IncomingMessage, key?: string): Promise<string> => {
  const text = await readText(answer, 32 * 1024 * 1024)
  const whole = read(text)
  if (whole?.error) throw refusalOf(400, complaintIn(text, key))
  const message = whole?.choices?.[0]?.message
  if (!message) throw nonsense()
  return wordsIn(message.content)
}

/** Turns what an API streams into the lines that the page reads, chunk by chunk. */
const newTranslation = (key?: string) => {
  let rest = ''
  let spoke = false
  let complete = false
  const line = (delta: object) => `data: ${JSON.stringify({ choices: [{ delta }] })}\n`
  const translate = (heard: string) => {
    // An API that doesn't stream answers whole, without the mark of a stream's lines.
    const payload = heard.startsWith('data:') ? heard.slice(5).trim() : heard.startsWith('{') ? heard : ''
    if (payload === '[DONE]') complete = true
    const piece = payload ? read(payload) : null
    if (piece?.error) throw refusalOf(400, complaintIn(payload, key))
    const choice = piece?.choices?.[0]
    if (!choice) return ''
    spoke = true
    if (choice.finish_reason || choice.message) complete = true
    const said = choice.delta ?? choice.message
    const reasoning = wordsIn(said?.reasoning_content ?? said?.reasoning)
    const content = wordsIn(said?.content)
    return (reasoning && line({ reasoning_content: reasoning })) + (content && line({ content }))
  }
  return {
    take(chunk: string) {
      const heard = (rest + chunk).split('\n')
      rest = heard.pop()!
      if (rest.length > 4 * 1024 * 1024) throw nonsense()
      let text = ''
      for (const one of heard) text += translate(one)
      return text
    },
    /** Whether the API said that the answer is complete; one that just ends broke off, however politely. */
    complete: () => complete,
    failure: () => (spoke ? brokenOff() : nonsense()),
  }
}

/**
 * Passes a streamed answer on to the page as it comes, no faster than the page takes it. Fails as long as nothing has come:
 * the refusal can then be told in words. Later only the cut connection tells the page that the answer isn't whole. What the
 * service itself has to say of the answer goes `ahead` of it, as a record.
 */
export const passOn = (answer: Readable, page: ServerResponse, key?: string, ahead?: object) =>
  new Promise<void>((done, fail) => {
    const { take, complete, failure } = newTranslation(key)
    const write = (text: string) => {
      if (!text) return true
      if (!page.headersSent) {
        page.writeHead(200, STREAM)
        if (ahead) page.write(`data: ${JSON.stringify(ahead)}\n`)
      }
      return page.write(text)
    }
    const breakOff = (error: unknown) => {
      answer.destroy()
      if (page.headersSent) page.destroy()
      else fail(error)
    }
    const end = (error: unknown) => {
      if (!complete()) return breakOff(error)
      write('data: [DONE]\n')
      page.end()
    }
    answer.setEncoding('utf8')
    answer.on('data', (chunk: string) => {
      try {
        if (write(take(chunk))) return
      } catch (error) {
        return breakOff(error)
      }
      answer.pause()
      page.once('drain', () => answer.resume())
    })
    answer.once('end', () => {
      try {
        write(take('\n'))
        end(failure())
      } catch (error) {
        breakOff(error)
      }
    })
    answer.on('error', error => end(error instanceof Refusal ? error : brokenOff()))
    page.once('close', () => {
      answer.destroy()
      done()
    })
  })
