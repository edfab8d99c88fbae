import type { EngineQuestion } from '../../../common/coding'
import { beginning } from '../../../common/text'
import { askPerson, isAllowed, NO_ANSWER, type TurnContext } from '../permissions'
import { turnOf } from '../session'
import type { Client } from './client'
import { REFUSED } from './judge'
import { step } from './steps'

/** A permission that opencode requests by its own rules. */
interface Permission {
  id: string
  permission: string
  metadata?: { input?: unknown }
}

type Asked = EngineQuestion['questions'][number]

/** A question of the agent. `multiple` and `custom` may be missing. */
interface Question {
  id: string
  questions: (Omit<Asked, 'multiple' | 'custom'> & Partial<Asked>)[]
}

/** Our gate has already allowed these calls. The person is only asked if an agent repeats the same call endlessly. */
const answerPermission = async (client: Client, context: TurnContext, { id, permission, metadata }: Permission) => {
  const repetition = step(permission, permission, () => ({
    words: { text: 'O agente repete sem parar a mesma chamada. Continuar?' },
    target: beginning(JSON.stringify(metadata?.input ?? ''), 200),
    always: { text: 'repetir a mesma chamada' },
  }))
  const mayContinue = permission !== 'doom_loop' || (await isAllowed(repetition, context))
  const reply = mayContinue ? { reply: 'once' } : { reply: 'reject', message: REFUSED }
  await client.ask('POST', `/permission/${id}/reply`, context.session.dir, reply)
}

const answerQuestion = async (client: Client, context: TurnContext, question: Question) => {
  const questions = question.questions.map(one => ({ ...one, multiple: !!one.multiple, custom: one.custom !== false }))
  const data = { id: question.id, ...turnOf(context.session), questions }
  const answers = await askPerson(context, { type: 'question.v2.asked', data })
  // Rejecting the question in opencode would end the turn.
  const replies = answers ?? questions.map(() => [NO_ANSWER])
  await client.ask('POST', `/question/${question.id}/reply`, context.session.dir, { answers: replies })
}

/** Handlers for the questions of opencode, by the types of its events. */
export const QUESTION_HANDLERS: Record<
  string,
  (client: Client, context: TurnContext, asked: never) => Promise<unknown>
> = {
  'permission.asked': answerPermission,
  'question.asked': answerQuestion,
}
