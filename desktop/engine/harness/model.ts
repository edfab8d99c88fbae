import type { IncomingMessage } from 'node:http'
import type { CodeProvider, EngineError, EngineEvent, OfTurn } from '../../../common/coding'
import { complaintIn, wordsOf } from '../../../common/complaint'
import { type Body, newForms, thinkingFor } from '../../../common/forms'
import { parsed } from '../../../common/json'
import { isRecord } from '../../../common/record'
import { DONE, newRecords } from '../../../common/records'
import { newReading, type Piece, type Reply } from '../../../common/reply'
import { newId } from '../id'
import { type Models, piecesOf, readText } from '../models'
import { type Session, turnOf } from './session'
import type { HarnessSettings } from './settings'

export interface Question {
  model: string
  messages: Body['messages']
  /** None obliges the model to finish with what it has. */
  tools?: object[]
  /** The longest answer, thoughts included. */
  max_tokens: number
  stream: boolean
}

/** A text that its model goes on with, by the id of its part. */
export interface Begun {
  id: string
  text: string
}

const dialectOf = (provider: CodeProvider | null, effort: HarnessSettings['esforco']) => {
  const { thinking = 'none' } = provider ?? {}
  // Models of whom nobody knows more think as hard as they like, unless somebody wants less.
  if (thinking === 'none') return thinkingFor(thinking, effort !== 'high', effort)
  return thinkingFor(thinking, effort !== 'low', effort)
}

/** What an API or the service complains of, which tells the page's words beside its own. */
const failureOf = (said: unknown, otherwise = '') => {
  const { words } = (isRecord(said) && isRecord(said.error) ? said.error : {}) as Partial<EngineError>
  return Object.assign(new Error((wordsOf(said) || otherwise).slice(0, 600)), { words })
}

const refusalIn = async (answer: IncomingMessage) => {
  const text = await readText(answer)
  const status = answer.statusCode!
  const failure = failureOf(parsed(text), text || `erro ${status}`)
  return Object.assign(failure, { status, complaint: complaintIn(text) })
}

/** Puts a reply together while it comes, and tells it piece by piece. */
const newSpeech = (turn: OfTurn, tell: (event: EngineEvent) => void, begun?: Begun) => {
  const began = performance.now()
  const reading = newReading()
  const { reply } = reading
  // The page keeps conversations for years: no part may ever take another's place there.
  const part = { ...turn, assistantMessageID: newId('hmsg') }
  const text = { ...part, assistantMessageID: begun?.id ?? part.assistantMessageID, textID: 't0' }
  const whole = () => (begun?.text ?? '') + reply.text
  const speaks = (delta: string): EngineEvent => ({ type: 'session.next.text.delta', data: { ...text, delta } })
  const spoke = (): EngineEvent => ({ type: 'session.next.text.ended', data: { ...text, text: whole() } })
  /** Milliseconds from the question to the first word. */
  let ttft: number | null = null

  /** What it thinks, in pieces: it may speak in between. Only the last one may still grow. */
  const thoughts: string[] = []
  let isThinking = false
  const thinks = (delta: string, at = thoughts.length - 1): EngineEvent => ({
    type: 'session.next.reasoning.delta',
    data: { ...part, reasoningID: `r${at}`, delta },
  })
  const ended = (text: string, at: number): EngineEvent => ({
    type: 'session.next.reasoning.ended',
    data: { ...part, reasoningID: `r${at}`, text },
  })
  const endThought = () => {
    if (!isThinking) return
    isThinking = false
    tell(ended(thoughts.at(-1)!, thoughts.length - 1))
  }
  /** Tells what is new since `before`. */
  const tellMore = (before: Reply, piece?: Piece | null) => {
    // What passed for the answer was thoughts, if some come that no piece has brought.
    const isTaken = !!before.text && !piece?.thoughts && reply.thoughts.length > before.thoughts.length
    if (isTaken) tell({ type: 'session.next.text.ended', data: { ...text, text: begun?.text ?? '' } })
    const thought = reply.thoughts.slice(before.thoughts.length)
    const said = isTaken ? reply.text : reply.text.slice(before.text.length)
    if (thought || said) ttft ??= Math.round(performance.now() - began)
    if (thought) {
      if (!isThinking) {
        isThinking = true
        thoughts.push('')
        tell({ type: 'session.next.reasoning.started', data: turn })
      }
      thoughts.push(thoughts.pop() + thought)
      tell(thinks(thought))
    }
    if (said || piece?.calls.length) endThought()
    if (said) tell(speaks(said))
  }
  return {
    reply,
    part: text.assistantMessageID,
    ttft: () => ttft,
    read(record: unknown) {
      const before = { ...reply }
      const piece = reading.take(record)
      if (piece?.isComplaint) throw failureOf(record, 'A resposta da API parou no meio.')
      tellMore(before, piece)
      const { velmora_rest: n } = (isRecord(record) ? record : {}) as { velmora_rest?: number }
      if (!n) return
      const error = {
        message: `ela pede uma pausa de ${n} s`,
        words: { text: 'ela pede uma pausa de {n} s', values: { n } },
      }
      tell({ type: 'session.next.retried', data: { ...turn, error } })
    },
    soFar() {
      const last = isThinking ? thoughts.length - 1 : -1
      const thought = thoughts.map((text, at) => (at === last ? thinks : ended)(text, at))
      return [...thought, ...(whole() ? [speaks(whole())] : [])]
    },
    end() {
      const before = { ...reply }
      reading.finish()
      tellMore(before)
      endThought()
      if (reply.text) tell(spoke())
    },
  }
}

const read = async (answer: IncomingMessage, take: (record: unknown) => void) => {
  const records = newRecords()
  for await (const piece of piecesOf(answer)) {
    for (const record of records.add(piece)) {
      take(record)
      // Some keep their connection open.
      if (record === DONE) return
    }
  }
  records.end().forEach(take)
}

interface Asking {
  models: Models
  provider: CodeProvider | null
  effort: HarnessSettings['esforco']
  session: Session
  tell: (event: EngineEvent) => void
  signal: AbortSignal
  /** What it said before it was cut. */
  begun?: Begun
}

/** What a model said and wants done, by the id of its part. */
export interface Said {
  part: string
  reply: Reply
  ttft: number | null
  /** What failed after that. */
  failure?: Error & Pick<EngineError, 'words'> & { code?: string; status?: number }
}

/** Asks a model. */
export const askModel = async (
  { tools, ...question }: Question,
  { models, provider, effort, session, tell, signal, begun }: Asking,
): Promise<Said> => {
  const { reply, part, ttft, read: take, soFar, end } = newSpeech(turnOf(session), tell, begun)
  const body: Body = {
    ...question,
    ...(tools?.length && { tools, tool_choice: 'auto' }),
    ...dialectOf(provider, effort),
    ...(models.isLocal && question.stream && { stream_options: { include_usage: true } }),
  }
  const ask = async () => {
    // The service knows by itself how each API wants to be asked.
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
  session.saying = soFar
  let failure: Said['failure']
  try {
    await read(await ask(), take)
  } catch (error) {
    failure = error as Error
  }
  session.saying = () => []
  end()
  return { part, reply, ttft: ttft(), failure }
}
