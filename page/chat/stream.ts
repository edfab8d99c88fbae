import { errorMessageOf } from '../../common/api-error'
import { type CutReason, cutReasonOf } from '../../common/cut-reason'
import { textPieces } from '../../common/lines'
import { isRecord } from '../../common/record'
import { DONE, newRecordParser } from '../../common/record-parser'
import { newReplyBuilder } from '../../common/reply'
import type { ErrorBody } from '../../common/route'
import { translatedError } from '../kernel/language'
import type { ChatMessage } from '../threads/message'
import type { RequestError } from './errors'

/** What has arrived of a reply. */
export interface Reply {
  text: string
  reasoning: string
  cut: CutReason | null
  /** The sources that the service has used, on the web and in the knowledge base. The last list of each kind counts. */
  sources: ChatMessage['sources'] | null
  knowledge: ChatMessage['knowledge'] | null
}

export const newReply = (): Reply => ({ text: '', reasoning: '', cut: null, sources: null, knowledge: null })

/** What the service adds to a model's stream. */
export interface ServiceNote {
  velmora_sources?: Reply['sources']
  velmora_knowledge?: Reply['knowledge']
  /** Seconds for which the API takes no requests. */
  velmora_rest?: number
  /** The model's API didn't take the pictures. */
  velmora_unseen?: boolean
}

export const cutOffError = () => translatedError('A resposta foi cortada no meio')

/** The text of a response, piece by piece. */
export const piecesOf = (body: ReadableStream<Uint8Array>) =>
  textPieces(body, error => (error.name === 'AbortError' ? error : cutOffError()))

/** The error in a record that came instead of an answer, or in the middle of one. Errors of the service itself have `values`. */
export const errorInRecord = (record: unknown): RequestError => {
  const { values, status, after } = record as Partial<ErrorBody> & { status?: number }
  const words = errorMessageOf(record)
  return Object.assign(words ? translatedError(words, values) : cutOffError(), { status, after })
}

interface StreamListener {
  /** Called whenever one of the two texts has grown. */
  onGrowth(what: 'text' | 'reasoning'): void
  /** Called whenever anything arrives. */
  onData?(): void
  onRest?(seconds: number): void
  onPicturesRefused?(): void
}

/**
 * Reads a streamed reply into `reply`, until the stream ends. Throws if an error arrives, if the connection was cut, or if there
 * is neither a text nor a mark that the reply is complete.
 */
export const readStream = async (body: ReadableStream<Uint8Array>, reply: Reply, listener: StreamListener) => {
  const { onGrowth, onData, onRest, onPicturesRefused } = listener
  const records = newRecordParser()
  const builder = newReplyBuilder()
  const built = builder.reply

  const update = () => {
    const { text, reasoning } = reply
    Object.assign(reply, { text: built.text, reasoning: built.thoughts, cut: cutReasonOf(built.finishReason) })
    if (reply.reasoning !== reasoning) onGrowth('reasoning')
    if (reply.text !== text) onGrowth('text')
  }
  const handleRecord = (record: unknown) => {
    if (builder.take(record)?.isError) throw errorInRecord(record)
    update()
    if (!isRecord(record)) return
    const { velmora_sources, velmora_knowledge, velmora_rest, velmora_unseen } = record as ServiceNote
    if (velmora_sources?.length) reply.sources = velmora_sources
    if (velmora_knowledge?.length) reply.knowledge = velmora_knowledge
    if (velmora_rest) onRest?.(velmora_rest)
    if (velmora_unseen) onPicturesRefused?.()
  }

  for await (const piece of piecesOf(body)) {
    onData?.()
    for (const record of records.add(piece)) {
      handleRecord(record)
      // Some servers keep the connection open.
      if (record === DONE) return
    }
  }
  records.end().forEach(handleRecord)
  builder.finish()
  update()
  if (!built.finishReason && (records.waiting() || !reply.text)) throw cutOffError()
}
