import { wordsOf } from '../../common/complaint'
import { type Cut, cutBy } from '../../common/cut'
import { textIn } from '../../common/lines'
import { isRecord } from '../../common/record'
import { DONE, newRecords } from '../../common/records'
import { newReading } from '../../common/reply'
import type { Refused } from '../../common/route'
import { failure } from '../kernel/language'
import type { ChatMessage } from '../threads/message'
import type { RequestError } from './errors'

/** What has arrived of a reply. */
export interface Reply {
  text: string
  reasoning: string
  cut: Cut | null
  /** The sources that the service has used, on the web and in the knowledge base. The last list of each kind counts. */
  sources: ChatMessage['sources'] | null
  knowledge: ChatMessage['knowledge'] | null
}

export const newReply = (): Reply => ({ text: '', reasoning: '', cut: null, sources: null, knowledge: null })

/** What the service adds to a model's stream. */
export interface Note {
  velmora_sources?: Reply['sources']
  velmora_knowledge?: Reply['knowledge']
  /** Seconds for which the API takes no requests. */
  velmora_rest?: number
  /** The model's API didn't take the pictures. */
  velmora_unseen?: boolean
}

export const cutOff = () => failure('A resposta foi cortada no meio')

/** The text of a response, piece by piece. */
export const piecesOf = (body: ReadableStream<Uint8Array>) =>
  textIn(body, error => (error.name === 'AbortError' ? error : cutOff()))

/** The error in a record that came instead of an answer, or in the middle of one. Errors of the service itself have `values`. */
export const complaintOf = (record: unknown): RequestError => {
  const { values, status, after } = record as Partial<Refused> & { status?: number }
  const words = wordsOf(record)
  return Object.assign(words ? failure(words, values) : cutOff(), { status, after })
}

interface Hearing {
  /** Called whenever one of the two texts has grown. */
  grew(what: 'text' | 'reasoning'): void
  /** Called whenever anything arrives. */
  heard?(): void
  rests?(seconds: number): void
  unseen?(): void
}

/** Reads a streamed reply into `reply`, until the stream ends. Throws if the connection was cut or nothing has come. */
export const readStream = async (body: ReadableStream<Uint8Array>, reply: Reply, hearing: Hearing) => {
  const { grew, heard, rests, unseen } = hearing
  const records = newRecords()
  const reading = newReading()
  const said = reading.reply

  const tell = () => {
    const { text, reasoning } = reply
    Object.assign(reply, { text: said.text, reasoning: said.thoughts, cut: cutBy(said.end) })
    if (reply.reasoning !== reasoning) grew('reasoning')
    if (reply.text !== text) grew('text')
  }
  const take = (record: unknown) => {
    if (reading.take(record)?.isComplaint) throw complaintOf(record)
    tell()
    if (!isRecord(record)) return
    const { velmora_sources, velmora_knowledge, velmora_rest, velmora_unseen } = record as Note
    if (velmora_sources?.length) reply.sources = velmora_sources
    if (velmora_knowledge?.length) reply.knowledge = velmora_knowledge
    if (velmora_rest) rests?.(velmora_rest)
    if (velmora_unseen) unseen?.()
  }

  for await (const piece of piecesOf(body)) {
    heard?.()
    for (const record of records.add(piece)) {
      take(record)
      // Some servers keep the connection open.
      if (record === DONE) return
    }
  }
  records.end().forEach(take)
  reading.finish()
  tell()
  if (!said.end && (records.waiting() || !reply.text)) throw cutOff()
}
