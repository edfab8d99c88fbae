import type { IncomingMessage } from 'node:http'
import type { CodeProvider, EngineError } from '../../../common/coding'
import { complaintIn, wordsOf } from '../../../common/complaint'
import { type Body, newForms, thinkingFor } from '../../../common/forms'
import { parsed } from '../../../common/json'
import { isRecord } from '../../../common/record'
import { DONE, newRecords } from '../../../common/records'
import { newReading, type Reply } from '../../../common/reply'
import { failure } from '../failure'
import { newId } from '../id'
import { piecesOf, readText } from '../models'
import { tell } from '../session'
import { newSpeech } from '../speech'
import type { HarnessSettings } from './settings'
import type { Job } from './tools/tool'

/** An answer that was cut off and that the model continues now, with the id of its part. */
interface Begun {
  id: string
  text: string
}

const dialectOf = (provider: CodeProvider | null, effort: HarnessSettings['esforco']) => {
  const { thinking = 'none' } = provider ?? {}
  // An unknown model decides itself how long it thinks, unless the person wants less than the default.
  if (thinking === 'none') return thinkingFor(thinking, effort !== 'high', effort)
  return thinkingFor(thinking, effort !== 'low', effort)
}

/** Reads the error of an API or the service. The service adds `words` for the page, and `status` to an error within an answer. */
const failureOf = (said: unknown, otherwise = '') => {
  const error = isRecord(said) && isRecord(said.error) ? said.error : {}
  const { words, status } = error as Partial<EngineError> & { status?: number }
  return Object.assign(new Error((wordsOf(said) || otherwise).slice(0, 600)), { words, status })
}

const refusalIn = async (answer: IncomingMessage) => {
  const text = await readText(answer)
  const status = answer.statusCode!
  const failure = failureOf(parsed(text), text || `erro ${status}`)
  return Object.assign(failure, { status, complaint: complaintIn(text) })
}

const read = async (answer: IncomingMessage, take: (record: unknown) => void) => {
  const records = newRecords()
  for await (const piece of piecesOf(answer)) {
    for (const record of records.add(piece)) {
      take(record)
      // Some servers keep the connection open after the end.
      if (record === DONE) return
    }
  }
  records.end().forEach(take)
}

/** A model's reply, with the id of its part. */
interface Said {
  part: string
  reply: Reply
  /** Milliseconds from the request to the first word; null if there was none. */
  ttft: number | null
  /** Set if the request failed, even after a part of the reply. */
  failure?: Error & Pick<EngineError, 'words'> & { code?: string; status?: number }
}

/**
 * Sends a request to a model, and sends its reply to the page as it arrives. With `begun`, the reply continues that text. Without
 * `tools`, the model has to finish its work.
 */
export const askModel = async (
  { tools, ...question }: Body & { tools?: object[] },
  { models, provider, settings, session, signal }: Job,
  begun?: Begun,
) => {
  const body: Body = {
    ...question,
    ...(tools?.length && { tools, tool_choice: 'auto' }),
    ...dialectOf(provider, settings.esforco),
    ...(models.isLocal && question.stream && { stream_options: { include_usage: true } }),
  }
  const ask = async () => {
    // The service itself adapts requests to each API.
    const forms = models.isLocal ? newForms(body, `local ${body.model}`) : null
    for (;;) {
      const answer = await models.post('/v1/chat/completions', JSON.stringify(body), signal)
      if (answer.statusCode! < 300) {
        forms?.keep()
        return answer
      }
      const refusal = await refusalIn(answer)
      if (!forms?.mend(refusal.status, refusal.complaint)) throw refusal
    }
  }
  const began = performance.now()
  const reading = newReading()
  const { reply } = reading
  const speech = newSpeech(session, newId('hmsg'), begun)
  const said: Said = { part: speech.id, reply, ttft: null }
  const take = (record: unknown) => {
    const piece = reading.take(record)
    if (piece?.isComplaint) throw failureOf(record, 'A resposta da API parou no meio.')
    speech.take(reply)
    if (reply.thoughts || reply.text) said.ttft ??= Math.round(performance.now() - began)
    if (piece?.calls.length) speech.endThought()
    const { velmora_rest: n } = (isRecord(record) ? record : {}) as { velmora_rest?: number }
    if (!n) return
    const words = { text: 'ela pede uma pausa de {n} s', values: { n } }
    tell(session, 'session.next.retried', { error: failure(words) })
  }
  try {
    await read(await ask(), take)
  } catch (error) {
    said.failure = error as Error
  }
  reading.finish()
  speech.take(reply)
  speech.end()
  return said
}
