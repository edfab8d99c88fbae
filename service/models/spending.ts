import type { Completion, Turn } from '../../common/completions'
import type { Expense } from '../access'
import { inPieces } from '../breath'
import { picturesOf, type Said } from './message'

/**
 * What came of a request: the whole answer, or of one that was streamed its size and whether more has to follow, since it calls
 * tools or was broken off. Either may hold the API's own count.
 */
export type Answered = Completion & { bytes?: number; goesOn?: boolean }

/** About as much as vendors take for a picture. */
const PICTURE = 1000

/** In any script, four bytes are about a token. */
const inBytes = (bytes: number) => Math.ceil(bytes / 4)

const guessFields = (fields: object) => {
  const written = JSON.stringify(fields)
  return written === '{}' ? 0 : inBytes(Buffer.byteLength(written))
}

const guessWords = ({ content }: Said): number =>
  typeof content === 'string'
    ? inBytes(Buffer.byteLength(content))
    : (content ?? []).reduce(
        (sum, { type, text }) => sum + (type === 'text' ? guessWords({ content: `${text}` }) : 0),
        0,
      )

/** About how many tokens a conversation has. Calls of tools, and the thoughts before them, stand beside its words. */
function* guessQuestion(messages: Said[]) {
  let tokens = 0
  for (const one of messages) {
    const { role: _, content: __, ...beside } = one as Turn
    tokens += guessWords(one) + PICTURE * picturesOf(one) + guessFields(beside)
    yield
  }
  return tokens
}

/** An API of somebody's own may report anything. */
const reported = ({ usage }: Answered) => {
  const { total_tokens, prompt_tokens, completion_tokens } = usage ?? {}
  const tokens = Number(total_tokens ?? Number(prompt_tokens) + Number(completion_tokens))
  return tokens > 0 && tokens < 1e9 ? Math.round(tokens) : null
}

const guessAnswer = ({ choices, bytes = Buffer.byteLength(JSON.stringify(choices ?? '')) }: Answered) => inBytes(bytes)

/**
 * Asks a model on somebody's account, once `begin` lets a question of about so many tokens through. Who hangs up has asked
 * all the same; what failed by itself is given back. `along` is what the API gets beside the messages, such as tools.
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
