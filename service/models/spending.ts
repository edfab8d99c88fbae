import type { Completion, Turn } from '../../common/completions'
import type { Expense } from '../access'
import { inPieces } from '../breath'
import { picturesOf, type Said } from './message'

/**
 * A complete answer, or for a streamed one its size, and in `goesOn` whether it calls tools or was broken off, so that another
 * request follows. Both may have the API's own count of tokens.
 */
export type Answered = Completion & { bytes?: number; goesOn?: boolean }

/** Tokens that vendors count for a picture, roughly. */
const PICTURE = 1000

/** Roughly, four bytes are one token, in any script. */
const tokensIn = (bytes: number) => Math.ceil(bytes / 4)

const guessFields = (fields: object) => {
  const written = JSON.stringify(fields)
  return written === '{}' ? 0 : tokensIn(Buffer.byteLength(written))
}

const guessWords = ({ content }: Said): number =>
  typeof content === 'string'
    ? tokensIn(Buffer.byteLength(content))
    : (content ?? []).reduce(
        (sum, { type, text }) => sum + (type === 'text' ? guessWords({ content: `${text}` }) : 0),
        0,
      )

/** Estimates the tokens of a conversation. Tool calls and thoughts are in fields beside `content`. */
function* guessQuestion(messages: Said[]) {
  let tokens = 0
  for (const one of messages) {
    const { role: _, content: __, ...beside } = one as Turn
    tokens += guessWords(one) + PICTURE * picturesOf(one) + guessFields(beside)
    yield
  }
  return tokens
}

/** The API's own count of tokens; null if there is none, or an absurd one, since people can add any API. */
const reported = ({ usage }: Answered) => {
  const { total_tokens, prompt_tokens, completion_tokens } = usage ?? {}
  const tokens = Number(total_tokens ?? Number(prompt_tokens) + Number(completion_tokens))
  return tokens > 0 && tokens < 1e9 ? Math.round(tokens) : null
}

const guessAnswer = ({ choices, bytes = Buffer.byteLength(JSON.stringify(choices ?? '')) }: Answered) => tokensIn(bytes)

/**
 * Asks a model and counts it for the caller. `begin` gets the estimated tokens of the question, and throws at a limit. A request
 * that the person breaks off counts too; one that fails is refunded. `along` is what the API gets beside the messages.
 */
export const spend = async <Answer extends Answered>(
  begin: (tokens: number) => Promise<Expense>,
  messages: Said[],
  signal: AbortSignal,
  ask: () => Promise<Answer>,
  along = {},
): Promise<Answer> => {
  const question = (await inPieces(guessQuestion(messages))) + guessFields(along)
  const expense = await begin(question)
  try {
    const answer = await ask()
    expense.cost(reported(answer) ?? question + guessAnswer(answer))
    return answer
  } catch (error) {
    if (signal.aborted) expense.cost(question)
    else expense.giveBack()
    throw error
  }
}
