import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Readable } from 'node:stream'
import type { Completion, Tool, Turn } from '../../common/completions'
import { cutBy } from '../../common/cut'
import { dataOf, newLines } from '../../common/lines'
import { withoutThoughts } from '../../common/thoughts'
import { Refusal } from '../api/refusal'
import { readJson } from '../json'
import { answering } from '../memory'
import { complaintIn, refusalOf } from './complaint'
import { nonsense, readText } from './outside'
import type { Answered } from './spending'

export const STREAM = {
  'Content-Type': 'text/event-stream; charset=utf-8',
  'Cache-Control': 'no-store',
  // Proxies that collect answers before they pass them on leave this one alone.
  'X-Accel-Buffering': 'no',
}

const brokenOff = () => new Refusal(424, 'A resposta da API parou no meio.')

/** Plain text, or the parts of a list that hold some: those of the answer, or of the thoughts that stand beside it. */
const wordsIn = (content: unknown, kind: 'text' | 'thinking' = 'text'): string => {
  if (typeof content === 'string') return kind === 'text' ? content : ''
  if (!Array.isArray(content)) return ''
  return content.map(part => wordsIn((part as Record<string, unknown> | null)?.[kind])).join('')
}

export const callsTools = (said?: Record<string, unknown>) =>
  Array.isArray(said?.tool_calls) && said.tool_calls.length > 0

interface Choice {
  delta?: Record<string, unknown>
  message?: Record<string, unknown>
  finish_reason?: string | null
}

interface Piece {
  error?: unknown
  choices?: Choice[]
  usage?: Completion['usage']
}

/** What a streamed answer says to whoever reads it. */
export interface Form {
  /** The records that tell a piece. `said` is its text, wherever the API put it. */
  piece(piece: Piece, said: { reasoning: string; content: string }): object[]
  refusal(refusal: Refusal): object
  /** The last line of an answer that is complete. */
  done: string
  /** Stands behind each line. */
  end: '\n' | '\n\n'
}

/** The page hears words, and why there are no more of them. */
export const forPage: Form = {
  piece({ choices }, { reasoning, content }) {
    const tell = (delta: object, end?: object) => ({ choices: [{ delta, ...end }] })
    const cut = cutBy(choices?.[0]?.finish_reason)
    return [
      ...(reasoning ? [tell({ reasoning_content: reasoning })] : []),
      ...(content ? [tell({ content })] : []),
      ...(cut ? [tell({}, { finish_reason: cut })] : []),
    ]
  },
  refusal: ({ refused }) => refused,
  done: '[DONE]',
  end: '\n',
}

const read = (json: string) => readJson(json) as Piece | null | undefined

/** An answer that comes whole, with everything that the model put into it. */
export const readCompletion = async (answer: IncomingMessage, key?: string, tools?: Tool[]): Promise<Completion> => {
  const text = await readText(answer)
  const whole = read(text)
  if (whole?.error) throw refusalOf(400, complaintIn(text, key), { tools })
  const { message, finish_reason } = whole?.choices?.[0] ?? {}
  if (!message) throw nonsense()
  return { choices: [{ message: message as Turn, finish_reason }], usage: whole?.usage }
}

/** The text of a whole answer, without thoughts that stand in front of it. */
export const saidIn = ({ choices }: Completion): string => withoutThoughts(wordsIn(choices?.[0]?.message?.content))

/** Turns what an API streams into the lines of another form, chunk by chunk. */
const newTranslation = (form: Form, key?: string) => {
  const share = answering.getStore()
  const lines = newLines()
  let spoke = false
  let complete = false
  let bytes = 0
  let calls = false
  let usage: Completion['usage']
  const translate = (heard: string) => {
    // An API that doesn't stream answers whole, without the mark of a stream's lines.
    const payload = dataOf(heard) || (heard.startsWith('{') ? heard : '')
    if (payload === '[DONE]') complete = true
    const piece = payload ? read(payload) : null
    if (piece?.error) throw refusalOf(400, complaintIn(payload, key))
    // Some tell it once, behind the last words, and some with each piece so far.
    usage = piece?.usage ?? usage
    if (!piece) return ''
    const choice = piece.choices?.[0]
    if (choice) spoke = true
    if (choice?.finish_reason || choice?.message) complete = true
    const said = choice?.delta ?? choice?.message
    calls ||= callsTools(said)
    const reasoning = wordsIn(said?.reasoning_content ?? said?.reasoning) + wordsIn(said?.content, 'thinking')
    const content = wordsIn(said?.content)
    bytes += Buffer.byteLength(reasoning) + Buffer.byteLength(content)
    return form
      .piece(piece, { reasoning, content })
      .map(record => `data: ${JSON.stringify(record)}${form.end}`)
      .join('')
  }
  return {
    /** Writes what a chunk says; where it ends in a refusal, also the words before that. */
    take(chunk: string, write: (text: string) => void) {
      const before = lines.waiting()
      const heard = lines.add(chunk)
      share?.hold(lines.waiting() - before)
      if (lines.waiting() > 4 * 1024 * 1024) throw nonsense()
      let text = ''
      try {
        for (const one of heard) text += translate(one)
      } finally {
        write(text)
      }
    },
    spoke: () => spoke,
    /** Whether the API said that the answer is complete, whatever becomes of the connection. */
    complete: () => complete,
    /** What it has taken so far. */
    taken: (): Answered => ({ bytes, goesOn: calls || !complete, usage }),
  }
}

/**
 * Passes a streamed answer on to the page as it comes, no faster than the page takes it. Fails as long as nothing has come;
 * later the refusal is the last line of the stream, so that the page keeps what it has. What the service itself has to say
 * of the answer goes `ahead` of it, as records. Gives what the answer took, however far it came.
 */
export const passOn = (
  answer: Readable,
  page: ServerResponse,
  key?: string,
  ahead: (object | undefined)[] = [],
  form = forPage,
) =>
  new Promise<Answered>((done, fail) => {
    const { take, spoke, complete, taken } = newTranslation(form, key)
    const write = (text: string) => {
      if (!text) return
      if (!page.headersSent) page.writeHead(200, STREAM)
      for (const record of ahead.splice(0)) if (record) page.write(`data: ${JSON.stringify(record)}\n`)
      page.write(text)
    }
    let isOver = false
    const breakOff = (error: unknown) => {
      if (isOver) return
      isOver = true
      answer.destroy()
      const refusal = error instanceof Refusal ? error : brokenOff()
      if (page.headersSent) page.end(`data: ${JSON.stringify(form.refusal(refusal))}${form.end}`)
      else fail(refusal)
    }
    const finish = () => {
      if (isOver) return
      if (!spoke()) return breakOff(nonsense())
      isOver = true
      write(`data: ${form.done}${form.end}`)
      page.end()
    }
    const hear = (text: string) => {
      // What had been read already still comes after a refusal.
      if (isOver) return
      try {
        take(text, write)
      } catch (error) {
        breakOff(error)
      }
    }
    /** Everything that has come meanwhile is one piece, in however many parts it came. */
    const readOn = () => {
      if (answer.read() === null) answer.resume()
    }
    answer.setEncoding('utf8')
    answer.on('data', (piece: string) => {
      answer.pause()
      hear(piece)
      // Others are served between two pieces: an API may send empty lines as fast as it can.
      if (page.writableNeedDrain) page.once('drain', readOn)
      else setImmediate(readOn)
    })
    answer.once('end', () => {
      hear('\n')
      finish()
    })
    answer.on('error', error => {
      // What came before the connection broke is still there to be read.
      hear(answer.read() ?? '')
      if (complete()) finish()
      else breakOff(error)
    })
    page.once('close', () => {
      answer.destroy()
      done(taken())
    })
  })
