import type { Completion, CompletionMessage } from '../../common/completions'
import type { Expense } from '../access'
import { runWithPauses } from '../pause'
import { countPictures, type WithContent } from './message'

/**
 * A complete answer, or for a streamed one its size, and in `goesOn` whether it calls tools or was broken off, so that another
 * request follows. Both may have the API's own count of tokens.
 */
export type CountedAnswer = Completion & { bytes?: number; goesOn?: boolean }

/** Tokens that vendors count for a picture, roughly. */
const PICTURE_TOKENS = 1000

/** Roughly, four bytes are one token, in any script. */
const tokensIn = (bytes: number) => Math.ceil(bytes / 4)

const tokensOfFields = (fields: object) => {
  const json = JSON.stringify(fields)
  return json === '{}' ? 0 : tokensIn(Buffer.byteLength(json))
}

const tokensOfText = ({ content }: WithContent): number =>
  typeof content === 'string'
    ? tokensIn(Buffer.byteLength(content))
    : (content ?? []).reduce(
        (sum, { type, text }) => sum + (type === 'text' ? tokensOfText({ content: `${text}` }) : 0),
        0,
      )

/** Estimates the tokens of a conversation. Tool calls and thoughts are in fields beside `content`. */
function* tokensOfMessages(messages: WithContent[]) {
  let tokens = 0
  for (const message of messages) {
    const { role: _, content: __, ...otherFields } = message as CompletionMessage
    tokens += tokensOfText(message) + PICTURE_TOKENS * countPictures(message) + tokensOfFields(otherFields)
    yield
  }
  return tokens
}

/** The API's own count of tokens; null if there is none, or an absurd one, since people can add any API. */
const reportedTokens = ({ usage }: CountedAnswer) => {
  const { total_tokens, prompt_tokens, completion_tokens } = usage ?? {}
  const tokens = Number(total_tokens ?? Number(prompt_tokens) + Number(completion_tokens))
  return tokens > 0 && tokens < 1e9 ? Math.round(tokens) : null
}

const tokensOfAnswer = ({ choices, bytes = Buffer.byteLength(JSON.stringify(choices ?? '')) }: CountedAnswer) =>
  tokensIn(bytes)

/**
 * Asks a model and counts it for the caller. `begin` gets the estimated tokens of the question, and throws at a limit. A request
 * that the person breaks off counts too; one that fails is refunded. `otherFields` go to the API beside the messages.
 */
export const askAndCount = async <Answer extends CountedAnswer>(
  begin: (tokens: number) => Promise<Expense>,
  messages: WithContent[],
  signal: AbortSignal,
  ask: () => Promise<Answer>,
  otherFields = {},
): Promise<Answer> => {
  const questionTokens = (await runWithPauses(tokensOfMessages(messages))) + tokensOfFields(otherFields)
  const expense = await begin(questionTokens)
  try {
    const answer = await ask()
    expense.setTokens(reportedTokens(answer) ?? questionTokens + tokensOfAnswer(answer))
    return answer
  } catch (error) {
    if (signal.aborted) expense.setTokens(questionTokens)
    else expense.refund()
    throw error
  }
}
