import type { EngineQuestion } from '../../../common/coding'
import { beginning } from '../../../common/text'
import { isAllowed, LEFT_TO_IT, type Moment, waitForPerson } from '../asking'
import { turnOf } from '../session'
import { REFUSED } from './judge'
import type { Client } from './server'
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
const answerPermission = async (client: Client, moment: Moment, { id, permission, metadata }: Permission) => {
  const again = step(permission, permission, () => ({
    words: { text: 'O agente repete sem parar a mesma chamada. Continuar?' },
    target: beginning(JSON.stringify(metadata?.input ?? ''), 200),
    always: { text: 'repetir a mesma chamada' },
  }))
  const isFine = permission !== 'doom_loop' || (await isAllowed(again, moment))
  const reply = isFine ? { reply: 'once' } : { reply: 'reject', message: REFUSED }
  await client.ask('POST', `/permission/${id}/reply`, moment.session.dir, reply)
}

const answerQuestion = async (client: Client, moment: Moment, asked: Question) => {
  const questions = asked.questions.map(one => ({ ...one, multiple: !!one.multiple, custom: one.custom !== false }))
  const data = { id: asked.id, ...turnOf(moment.session), questions }
  const answers = await waitForPerson(moment, { type: 'question.v2.asked', data })
  // Rejecting the question in opencode would end the turn.
  const given = answers ?? questions.map(() => [LEFT_TO_IT])
  await client.ask('POST', `/question/${asked.id}/reply`, moment.session.dir, { answers: given })
}

/** Handlers for the questions of opencode, by the types of its events. */
export const QUESTIONS: Record<string, (client: Client, moment: Moment, asked: never) => Promise<unknown>> = {
  'permission.asked': answerPermission,
  'question.asked': answerQuestion,
}
