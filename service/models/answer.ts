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
  // Proxies that collect answers before they pass them on leave this one alone.
  'X-Accel-Buffering': 'no',
}

/** Milliseconds that an API has to end an answer which is complete. */
const LINGERING = 1000

/** Characters of a streamed answer that are read at once. */
const SOME = 16 * 1024

/** What a streamed answer says to whoever reads it. */
export interface Form {
  /** The records that tell a piece, which the API put so. */
  piece(piece: Piece, said: Record<string, unknown>): object[]
  refusal(refusal: Refusal): object
  /** Tells that the API takes no requests for so many seconds. */
  rest?(seconds: number): object
  /** The last line of an answer that is complete. */
  done: string
  /** Stands behind each line. */
  end: '\n' | '\n\n'
}

/** The page hears words, and why there are no more of them. */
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

/** Tells whoever waits for a stream that its API takes no requests for so many seconds. */
const tellRest =
  (page: ServerResponse, { rest, end }: Form) =>
  (seconds: number) => {
    if (!page.headersSent) page.writeHead(200, STREAM)
    if (rest) page.write(`data: ${JSON.stringify(rest(seconds))}${end}`)
  }

/** A whole answer, with everything that the model put into it. */
export const readCompletion = async (answer: IncomingMessage, key?: string, tools?: Tool[]): Promise<Completion> => {
  const text = await readText(answer)
  if (!text) throw brokenOff()
  const { completion, complaint } = await inPieces(readWhole(text, readJson))
  if (complaint) throw refusalByModel(400, complaintOf(complaint, key), { tools })
  if (!completion?.choices) throw nonsense()
  return completion
}

/** Asks an API for a whole answer. */
export const askWhole = async (api: UsableApi, ask: Ask, signal?: AbortSignal) =>
  readCompletion(await askApi(api, ask, { signal }), api.key, ask.tools)

/** Where an answer is streamed to. */
export interface Listener {
  page: ServerResponse
  form: Form
  /** What the service itself has to say of the answer, as records. */
  ahead?: (object | undefined)[]
}

/** The same for who needs the conversation no more once the API has it. With a listener, the answer is passed on as it comes. */
export const answerOnce = async (api: UsableApi, ask: Ask, signal: AbortSignal, to?: Listener): Promise<Answered> => {
  const rests = to && tellRest(to.page, to.form)
  const unseen = () => to?.ahead?.push({ velmora_unseen: true })
  const answer = await askApi(api, { ...ask, stream: !!to }, { signal, rests, unseen })
  letGo(ask.messages)
  return to ? passOn(answer, to.page, api.key, to.ahead, to.form) : readCompletion(answer, api.key, ask.tools)
}

/** The text of a whole answer, without thoughts that stand in front of it. */
export const saidIn = ({ choices }: Completion): string => withoutThoughts(wordsIn(choices?.[0]?.message?.content))

/** Turns what an API streams into the lines of another form, chunk by chunk. */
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
    // Some tell it once, behind the last words, and some with each piece so far.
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
  /** Writes what records say; where they end in a refusal, also the words before that. */
  const tell = (heard: unknown[], write: (text: string) => void) => {
    let text = ''
    try {
      for (const one of heard) if (!isDone) text += translate(one)
    } finally {
      write(text)
    }
  }
  return {
    take(chunk: string, write: (text: string) => void) {
      const before = records.waiting()
      const heard = records.add(chunk)
      share?.hold(records.waiting() - before)
      if (records.waiting() > 4 * 1024 * 1024) throw nonsense()
      tell(heard, write)
    },
    /** The same for what is left when nothing more comes. */
    end: (write: (text: string) => void) => tell(records.end(), write),
    spoke: () => spoke,
    /** Nothing comes any more, whether the connection stays open or not. */
    isDone: () => isDone,
    /** Whether the API said that the answer is complete, whatever becomes of the connection. */
    complete: () => ended || isDone,
    /** What it has taken so far. */
    taken: (): Answered => ({ bytes, goesOn: calls || !(ended || isDone), usage }),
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
      // What failed before its first word is given back, though the page may have been told to wait.
      if (page.headersSent && taken().bytes) page.end(`data: ${JSON.stringify(form.refusal(refusal))}${form.end}`)
      else fail(refusal)
    }
    const finish = () => {
      if (isOver) return
      if (!spoke()) return breakOff(heard ? nonsense() : brokenOff())
      isOver = true
      write(`data: ${form.done}${form.end}`)
      page.end()
    }
    const hear = (tell: () => void) => {
      // What had been read already still comes after a refusal.
      if (isOver) return
      try {
        tell()
      } catch (error) {
        return breakOff(error)
      }
      if (isDone()) finish()
    }
    const share = answering.getStore()
    let heard: Promise<void> | undefined
    /** Others are served in between: an API may send lines without end that say nothing. */
    const hearAll = async (piece: string) => {
      for (let at = 0; at < piece.length; at += SOME) {
        if (isLong()) await rest()
        hear(() => take(piece.slice(at, at + SOME), write))
      }
    }
    /** Everything that has come meanwhile is one piece, in however many parts it came. */
    const readOn = () => {
      if (answer.read() === null) answer.resume()
    }
    answer.setEncoding('utf8')
    answer.on('data', async (piece: string) => {
      answer.pause()
      heard = answering.run(share!, () => hearAll(piece))
      await heard
      if (page.writableNeedDrain) page.once('drain', readOn)
      else setImmediate(readOn)
    })
    answer.once('end', async () => {
      await heard
      hear(() => end(write))
      finish()
    })
    answer.on('error', async error => {
      // What came before the connection broke is still there to be read.
      const left = answer.read() ?? ''
      await heard
      hear(() => take(left, write))
      if (complete()) finish()
      else breakOff(error)
    })
    page.once('close', () => {
      // One that ends by itself leaves its connection to the next request.
      if (isDone()) setTimeout(() => answer.destroy(), LINGERING).unref()
      else answer.destroy()
      done(taken())
    })
  })
