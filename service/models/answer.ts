import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Readable } from 'node:stream'
import type { Completion, Tool } from '../../common/completions'
import { cutBy } from '../../common/cut'
import { DONE, newRecords } from '../../common/records'
import { newReader, type Piece, readWhole, wordsIn } from '../../common/reply'
import { withoutThoughts } from '../../common/thoughts'
import { Refusal } from '../api/refusal'
import { inPieces, isLong, rest } from '../breath'
import { readJson } from '../json'
import { answering } from '../memory'
import { complaintOf, refusalByModel } from './complaint'
import { letGo } from './message'
import { brokenOff, nonsense, readText } from './outside'
import type { UsableApi } from './registry'
import { type Ask, askApi } from './relay'
import type { Answered } from './spending'

export const STREAM = {
  'Content-Type': 'text/event-stream; charset=utf-8',
  'Cache-Control': 'no-store',
  // Keeps reverse proxies from buffering the stream.
  'X-Accel-Buffering': 'no',
}

/** Milliseconds that an API has to close its response after the last record. */
const LINGERING = 1000

/** Characters of a stream that are parsed in one go. */
const SOME = 16 * 1024

/** The format in which an answer is streamed. Agents and other programs get another one than chats. */
export interface Form {
  /** The records for one piece of the answer. `said` is the API's own record of it. */
  piece(piece: Piece, said: Record<string, unknown>): object[]
  refusal(refusal: Refusal): object
  /** The record which says that the API takes no requests for the next `seconds`. */
  rest?(seconds: number): object
  /** The last record of a complete answer. */
  done: string
  /** Follows each record. */
  end: '\n' | '\n\n'
}

/** The page gets only the text, the thoughts, and the reason if the answer was cut short. */
export const forPage: Form = {
  piece({ thoughts, text, end }) {
    const tell = (delta: object, end?: object) => ({ choices: [{ delta, ...end }] })
    const cut = cutBy(end)
    return [
      ...(thoughts ? [tell({ reasoning_content: thoughts })] : []),
      ...(text ? [tell({ content: text })] : []),
      ...(cut ? [tell({}, { finish_reason: cut })] : []),
    ]
  },
  refusal: ({ refused }) => refused,
  rest: velmora_rest => ({ velmora_rest }),
  done: DONE,
  end: '\n',
}

/** Writes into the stream for how many seconds its API takes no requests. */
const tellRest =
  (page: ServerResponse, { rest, end }: Form) =>
  (seconds: number) => {
    if (!page.headersSent) page.writeHead(200, STREAM)
    if (rest) page.write(`data: ${JSON.stringify(rest(seconds))}${end}`)
  }

/** Reads a complete answer. Throws a `Refusal` if it is an error, no answer of a model, or broken off. */
export const readCompletion = async (answer: IncomingMessage, key?: string, tools?: Tool[]): Promise<Completion> => {
  const text = await readText(answer)
  if (!text) throw brokenOff()
  const { completion, complaint } = await inPieces(readWhole(text, readJson))
  if (complaint) throw refusalByModel(400, complaintOf(complaint, key), { tools })
  if (!completion?.choices) throw nonsense()
  return completion
}

/** Asks an API for an answer in one piece. */
export const askWhole = async (api: UsableApi, ask: Ask, signal?: AbortSignal) =>
  readCompletion(await askApi(api, ask, { signal }), api.key, ask.tools)

/** Where an answer is streamed to. */
export interface Listener {
  page: ServerResponse
  form: Form
  /** Records of the service itself that go before the answer, such as the sources that it draws on. */
  ahead?: (object | undefined)[]
}

/** Like `askWhole`, but empties `ask.messages` once the API has them. With `to`, streams the answer there as it comes. */
export const answerOnce = async (api: UsableApi, ask: Ask, signal: AbortSignal, to?: Listener): Promise<Answered> => {
  const rests = to && tellRest(to.page, to.form)
  const unseen = () => to?.ahead?.push({ velmora_unseen: true })
  const answer = await askApi(api, { ...ask, stream: !!to }, { signal, rests, unseen })
  letGo(ask.messages)
  return to ? passOn(answer, to.page, api.key, to.ahead, to.form) : readCompletion(answer, api.key, ask.tools)
}

/** The text of a complete answer, without the thoughts that some models write in front of it. */
export const saidIn = ({ choices }: Completion): string => withoutThoughts(wordsIn(choices?.[0]?.message?.content))

/** Rewrites an API's stream in another format, chunk by chunk. */
const newTranslation = (form: Form, key?: string) => {
  const share = answering.getStore()
  const records = newRecords(readJson)
  const read = newReader()
  let spoke = false
  let ended = false
  let isDone = false
  let bytes = 0
  let calls = false
  let usage: Completion['usage']
  const translate = (record: unknown) => {
    if (record === DONE) isDone = true
    const piece = read(record)
    if (!piece) return ''
    if (piece.isComplaint) throw refusalByModel(400, complaintOf(record, key))
    // Some APIs report the usage once, at the end, and some report the total so far with each piece.
    usage = piece.usage ?? usage
    spoke ||= piece.isSpoken
    ended ||= !!piece.end
    calls ||= piece.calls.length > 0
    const given = piece.calls.map(call => call.function.arguments)
    bytes += Buffer.byteLength([piece.thoughts, piece.text, ...given].join(''))
    return form
      .piece(piece, record as Record<string, unknown>)
      .map(one => `data: ${JSON.stringify(one)}${form.end}`)
      .join('')
  }
  /** Writes records in the new format. If one of them is an error, writes what came before it and throws. */
  const pass = (given: unknown[], write: (text: string) => void) => {
    let text = ''
    try {
      for (const record of given) if (!isDone) text += translate(record)
    } finally {
      write(text)
    }
  }
  return {
    take(chunk: string, write: (text: string) => void) {
      const before = records.waiting()
      const given = records.add(chunk)
      share?.hold(records.waiting() - before)
      if (records.waiting() > 4 * 1024 * 1024) throw nonsense()
      pass(given, write)
    },
    /** Takes the rest once the API has closed the stream. */
    end: (write: (text: string) => void) => pass(records.end(), write),
    spoke: () => spoke,
    /** Whether the last record has come. The connection may still be open. */
    isDone: () => isDone,
    /** Whether the API said that the answer is complete. The connection may still break after that. */
    complete: () => ended || isDone,
    /** The size of the answer so far, and the API's own count of tokens. */
    taken: (): Answered => ({ bytes, goesOn: calls || !(ended || isDone), usage }),
  }
}

/**
 * Streams an API's answer to the page, no faster than the page reads it, and the records in `ahead` before it. Rejects if the
 * API fails before the first word; a later failure becomes the last record, so that the page keeps what it has. Resolves to
 * the size of the answer, also if it was broken off.
 */
export const passOn = (
  answer: Readable,
  page: ServerResponse,
  key?: string,
  ahead: (object | undefined)[] = [],
  form = forPage,
) =>
  new Promise<Answered>((done, fail) => {
    const { take, end, spoke, isDone, complete, taken } = newTranslation(form, key)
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
      // Without a first word, rejecting has the person's request refunded, even if the page was already told to wait.
      if (page.headersSent && taken().bytes) page.end(`data: ${JSON.stringify(form.refusal(refusal))}${form.end}`)
      else fail(refusal)
    }
    const finish = () => {
      if (isOver) return
      if (!spoke()) return breakOff(taking ? nonsense() : brokenOff())
      isOver = true
      write(`data: ${form.done}${form.end}`)
      page.end()
    }
    const step = (work: () => void) => {
      // After a failure, text that had already been read still arrives.
      if (isOver) return
      try {
        work()
      } catch (error) {
        return breakOff(error)
      }
      if (isDone()) finish()
    }
    const share = answering.getStore()
    let taking: Promise<void> | undefined
    /** Lets other requests be served in between: an API may send endless lines without any content. */
    const takeAll = async (piece: string) => {
      for (let at = 0; at < piece.length; at += SOME) {
        if (isLong()) await rest()
        step(() => take(piece.slice(at, at + SOME), write))
      }
    }
    /** `read` emits all that has come meanwhile as one piece, in however many parts it came. */
    const readOn = () => {
      if (answer.read() === null) answer.resume()
    }
    answer.setEncoding('utf8')
    answer.on('data', async (piece: string) => {
      answer.pause()
      taking = answering.run(share!, () => takeAll(piece))
      await taking
      if (page.writableNeedDrain) page.once('drain', readOn)
      else setImmediate(readOn)
    })
    answer.once('end', async () => {
      await taking
      step(() => end(write))
      finish()
    })
    answer.on('error', async error => {
      // What came before the connection broke is still in the buffer.
      const left = answer.read() ?? ''
      await taking
      step(() => take(left, write))
      if (complete()) finish()
      else breakOff(error)
    })
    page.once('close', () => {
      // If the API ends the response itself, the next request can reuse the connection.
      if (isDone()) setTimeout(() => answer.destroy(), LINGERING).unref()
      else answer.destroy()
      done(taken())
    })
  })
