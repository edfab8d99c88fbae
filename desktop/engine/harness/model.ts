import type { IncomingMessage } from 'node:http'
import { bodyErrorMessage, errorMessageOf } from '../../../common/api-error'
import type { CodeProvider, EngineError } from '../../../common/coding'
import { parseJson } from '../../../common/json'
import { isRecord } from '../../../common/record'
import { DONE, newRecordParser } from '../../../common/record-parser'
import { newReplyBuilder, type Reply } from '../../../common/reply'
import { type CompletionRequest, newRequestFixes, thinkingFields } from '../../../common/request-fixes'
import { newAnswerStream } from '../answer-stream'
import { failure } from '../failure'
import { newId } from '../id'
import { readText, responsePieces } from '../models'
import { sendEvent } from '../session'
import type { HarnessSettings } from './settings'
import type { ToolContext } from './tools/tool'

/** An answer that was cut off and that the model continues now, with the id of its part. */
interface UnfinishedAnswer {
  id: string
  text: string
}

const thinkingOptions = (provider: CodeProvider | null, effort: HarnessSettings['esforco']) => {
  const { thinking = 'none' } = provider ?? {}
  // An unknown model decides itself how long it thinks, unless the person wants less than the default.
  if (thinking === 'none') return thinkingFields(thinking, effort !== 'high', effort)
  return thinkingFields(thinking, effort !== 'low', effort)
}

/** Reads the error of an API or the service. The service adds `words` for the page, and `status` to an error within an answer. */
const failureOf = (body: unknown, fallback = '') => {
  const error = isRecord(body) && isRecord(body.error) ? body.error : {}
  const { words, status } = error as Partial<EngineError> & { status?: number }
  return Object.assign(new Error((errorMessageOf(body) || fallback).slice(0, 600)), { words, status })
}

const readRefusal = async (response: IncomingMessage) => {
  const text = await readText(response)
  const status = response.statusCode!
  const failure = failureOf(parseJson(text), text || `erro ${status}`)
  return Object.assign(failure, { status, complaint: bodyErrorMessage(text) })
}

const read = async (response: IncomingMessage, take: (record: unknown) => void) => {
  const records = newRecordParser()
  for await (const piece of responsePieces(response)) {
    for (const record of records.add(piece)) {
      take(record)
      // Some servers keep the connection open after the end.
      if (record === DONE) return
    }
  }
  records.end().forEach(take)
}

/** A model's reply, with the id of its part. */
interface ModelReply {
  part: string
  reply: Reply
  /** Milliseconds from the request to the first word; null if there was none. */
  ttft: number | null
  /** Set if the request failed, even after a part of the reply. */
  failure?: Error & Pick<EngineError, 'words'> & { code?: string; status?: number }
}

/**
 * Sends a request to a model, and sends its reply to the page as it arrives. With `unfinished`, the reply continues that text.
 * Without `tools`, the model has to finish its work.
 */
export const askModel = async (
  { tools, ...request }: CompletionRequest & { tools?: object[] },
  { models, provider, settings, session, signal }: ToolContext,
  unfinished?: UnfinishedAnswer,
) => {
  const body: CompletionRequest = {
    ...request,
    ...(tools?.length && { tools, tool_choice: 'auto' }),
    ...thinkingOptions(provider, settings.esforco),
    ...(models.isLocal && request.stream && { stream_options: { include_usage: true } }),
  }
  const ask = async () => {
    // The service itself adapts requests to each API.
    const fixes = models.isLocal ? newRequestFixes(body, `local ${body.model}`) : null
    for (;;) {
      const response = await models.post('/v1/chat/completions', JSON.stringify(body), signal)
      if (response.statusCode! < 300) {
        fixes?.learn()
        return response
      }
      const refusal = await readRefusal(response)
      if (!fixes?.mend(refusal.status, refusal.complaint)) throw refusal
    }
  }
  const startedAt = performance.now()
  const builder = newReplyBuilder()
  const { reply } = builder
  const stream = newAnswerStream(session, newId('hmsg'), unfinished)
  const result: ModelReply = { part: stream.id, reply, ttft: null }
  const take = (record: unknown) => {
    const piece = builder.take(record)
    if (piece?.isError) throw failureOf(record, 'A resposta da API parou no meio.')
    stream.take(reply)
    if (reply.thoughts || reply.text) result.ttft ??= Math.round(performance.now() - startedAt)
    if (piece?.calls.length) stream.endThought()
    const { velmora_rest: n } = (isRecord(record) ? record : {}) as { velmora_rest?: number }
    if (!n) return
    const words = { text: 'ela pede uma pausa de {n} s', values: { n } }
    sendEvent(session, 'session.next.retried', { error: failure(words) })
  }
  try {
    await read(await ask(), take)
  } catch (error) {
    result.failure = error as Error
  }
  builder.finish()
  stream.take(reply)
  stream.end()
  return result
}
