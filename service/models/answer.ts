import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Readable } from 'node:stream'
import type { Completion, Tool } from '../../common/completions'
import { cutReasonOf } from '../../common/cut-reason'
import { DONE, newRecordParser } from '../../common/record-parser'
import { contentText, newPieceReader, type Piece, readResponseText } from '../../common/reply'
import { withoutThoughts } from '../../common/thoughts'
import { Refusal } from '../api/refusal'
import { readJson } from '../json'
import { memoryShare } from '../memory'
import { pause, runWithPauses, shouldPause } from '../pause'
import { apiErrorOf, refusalByModel } from './api-errors'
import { askApi, type ModelRequest } from './ask-api'
import { freeMessages } from './message'
import { brokenOff, notAConversation, readText } from './outside-fetch'
import type { UsableApi } from './registry'
import type { CountedAnswer } from './spending'

export const STREAM_HEADERS = {
  'Content-Type': 'text/event-stream; charset=utf-8',
  'Cache-Control': 'no-store',
  // Keeps reverse proxies from buffering the stream.
  'X-Accel-Buffering': 'no',
}

/** Milliseconds that an API has to close its response after the last record. */
const CLOSE_TIMEOUT_MS = 1000

/** Characters of a stream that are parsed in one go. */
const PIECE_CHARS = 16 * 1024

/** The format in which an answer is streamed. Agents and other programs get another one than chats. */
export interface StreamFormat {
  /** The records for one piece of the answer. `said` is the API's own record of it. */
  piece(piece: Piece, said: Record<string, unknown>): object[]
  refusal(refusal: Refusal): object
  /** The record which says that the API takes no requests for the next `seconds`. */
  waitRecord?(seconds: number): object
  /** The last record of a complete answer. */
  done: string
  /** Follows each record. */
  end: '\n' | '\n\n'
}

/** The page gets only the text, the thoughts, and the reason if the answer was cut short. */
export const pageFormat: StreamFormat = {
  piece({ thoughts, text, finishReason }) {
    const recordOf = (delta: object, end?: object) => ({ choices: [{ delta, ...end }] })
    const cut = cutReasonOf(finishReason)
    return [
      ...(thoughts ? [recordOf({ reasoning_content: thoughts })] : []),
      ...(text ? [recordOf({ content: text })] : []),
      ...(cut ? [recordOf({}, { finish_reason: cut })] : []),
    ]
  },
  refusal: ({ refused }) => refused,
  waitRecord: velmora_rest => ({ velmora_rest }),
  done: DONE,
  end: '\n',
}

/** Writes into the stream for how many seconds its API takes no requests. */
const writeWait =
  (page: ServerResponse, { waitRecord, end }: StreamFormat) =>
  (seconds: number) => {
    if (!page.headersSent) page.writeHead(200, STREAM_HEADERS)
    if (waitRecord) page.write(`data: ${JSON.stringify(waitRecord(seconds))}${end}`)
  }

/** Reads a complete answer. Throws a `Refusal` if it is an error, no answer of a model, or broken off. */
export const readCompletion = async (answer: IncomingMessage, key?: string, tools?: Tool[]): Promise<Completion> => {
  const text = await readText(answer)
  if (!text) throw brokenOff()
  const { completion, complaint } = await runWithPauses(readResponseText(text, readJson))
  if (complaint) throw refusalByModel(400, apiErrorOf(complaint, key), { tools })
  if (!completion?.choices) throw notAConversation()
  return completion
}

/** Asks an API for an answer in one piece. */
export const askForCompletion = async (api: UsableApi, ask: ModelRequest, signal?: AbortSignal) =>
  readCompletion(await askApi(api, ask, { signal }), api.key, ask.tools)

/** Where an answer is streamed to. */
export interface StreamTarget {
  page: ServerResponse
  form: StreamFormat
  /** Records of the service itself that go before the answer, such as the sources that it draws on. */
  ahead?: (object | undefined)[]
}

/** Like `askForCompletion`, but empties `ask.messages` once the API has them. With `to`, streams the answer there as it comes. */
export const askAndRelay = async (
  api: UsableApi,
  ask: ModelRequest,
  signal: AbortSignal,
  to?: StreamTarget,
): Promise<CountedAnswer> => {
  const onRateLimit = to && writeWait(to.page, to.form)
  const onPicturesRefused = () => to?.ahead?.push({ velmora_unseen: true })
  const answer = await askApi(api, { ...ask, stream: !!to }, { signal, onRateLimit, onPicturesRefused })
  freeMessages(ask.messages)
  return to ? relayStream(answer, to.page, api.key, to.ahead, to.form) : readCompletion(answer, api.key, ask.tools)
}

/** The text of a complete answer, without the thoughts that some models write in front of it. */
export const answerText = ({ choices }: Completion): string =>
  withoutThoughts(contentText(choices?.[0]?.message?.content))

/** Rewrites an API's stream in another format, chunk by chunk. */
const newStreamConverter = (form: StreamFormat, key?: string) => {
  const share = memoryShare.getStore()
  const records = newRecordParser(readJson)
  const readPiece = newPieceReader()
  let spoke = false
  let ended = false
  let isDone = false
  let bytes = 0
  let hasCalls = false
  let usage: Completion['usage']
  const translate = (record: unknown) => {
    if (record === DONE) isDone = true
    const piece = readPiece(record)
    if (!piece) return ''
    if (piece.isError) throw refusalByModel(400, apiErrorOf(record, key))
    // Some APIs report the usage once, at the end, and some report the total so far with each piece.
    usage = piece.usage ?? usage
    spoke ||= piece.isFromModel
    ended ||= !!piece.finishReason
    hasCalls ||= piece.calls.length > 0
    const callArguments = piece.calls.map(call => call.function.arguments)
    bytes += Buffer.byteLength([piece.thoughts, piece.text, ...callArguments].join(''))
    return form
      .piece(piece, record as Record<string, unknown>)
      .map(one => `data: ${JSON.stringify(one)}${form.end}`)
      .join('')
  }
  /** Writes records in the new format. If one of them is an error, writes what came before it and throws. */
  const writeRecords = (newRecords: unknown[], write: (text: string) => void) => {
    let text = ''
    try {
      for (const record of newRecords) if (!isDone) text += translate(record)
    } finally {
      write(text)
    }
  }
  return {
    take(chunk: string, write: (text: string) => void) {
      const waitingBefore = records.waiting()
      const newRecords = records.add(chunk)
      share?.hold(records.waiting() - waitingBefore)
      if (records.waiting() > 4 * 1024 * 1024) throw notAConversation()
      writeRecords(newRecords, write)
    },
    /** Takes the rest once the API has closed the stream. */
    end: (write: (text: string) => void) => writeRecords(records.end(), write),
    spoke: () => spoke,
    /** Whether the last record has come. The connection may still be open. */
    isDone: () => isDone,
    /** Whether the API said that the answer is complete. The connection may still break after that. */
    isComplete: () => ended || isDone,
    /** The size of the answer so far, and the API's own count of tokens. */
    taken: (): CountedAnswer => ({ bytes, goesOn: hasCalls || !(ended || isDone), usage }),
  }
}

/**
 * Streams an API's answer to the page, no faster than the page reads it, and the records in `ahead` before it. Rejects if the
 * API fails before the first word; a later failure becomes the last record, so that the page keeps what it has. Resolves to
 * the size of the answer, also if it was broken off.
 */
export const relayStream = (
  answer: Readable,
  page: ServerResponse,
  key?: string,
  ahead: (object | undefined)[] = [],
  form = pageFormat,
) =>
  new Promise<CountedAnswer>((done, fail) => {
    const { take, end, spoke, isDone, isComplete, taken } = newStreamConverter(form, key)
    const write = (text: string) => {
      if (!text) return
      if (!page.headersSent) page.writeHead(200, STREAM_HEADERS)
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
      if (!spoke()) return breakOff(taking ? notAConversation() : brokenOff())
      isOver = true
      write(`data: ${form.done}${form.end}`)
      page.end()
    }
    const attempt = (work: () => void) => {
      // Once the stream is over, the rest of a piece that had already been read is dropped.
      if (isOver) return
      try {
        work()
      } catch (error) {
        return breakOff(error)
      }
      if (isDone()) finish()
    }
    const share = memoryShare.getStore()
    let taking: Promise<void> | undefined
    /** Lets other requests be served in between: an API may send endless lines without any content. */
    const takeAll = async (piece: string) => {
      for (let at = 0; at < piece.length; at += PIECE_CHARS) {
        if (shouldPause()) await pause()
        attempt(() => take(piece.slice(at, at + PIECE_CHARS), write))
      }
    }
    /** `read` emits all that has come meanwhile as one piece, in however many parts it came. */
    const readOn = () => {
      if (answer.read() === null) answer.resume()
    }
    answer.setEncoding('utf8')
    answer.on('data', async (piece: string) => {
      answer.pause()
      taking = memoryShare.run(share!, () => takeAll(piece))
      await taking
      if (page.writableNeedDrain) page.once('drain', readOn)
      else setImmediate(readOn)
    })
    answer.once('end', async () => {
      await taking
      attempt(() => end(write))
      finish()
    })
    answer.on('error', async error => {
      // What came before the connection broke is still in the buffer.
      const buffered = answer.read() ?? ''
      await taking
      attempt(() => take(buffered, write))
      if (isComplete()) finish()
      else breakOff(error)
    })
    page.once('close', () => {
      // If the API ends the response itself, the next request can reuse the connection.
      if (isDone()) setTimeout(() => answer.destroy(), CLOSE_TIMEOUT_MS).unref()
      else answer.destroy()
      done(taken())
    })
  })
