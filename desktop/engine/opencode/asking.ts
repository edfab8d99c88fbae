import type { EngineQuestion } from '../../../common/coding'
import { type Session, turnOf } from '../session'

/** A question of the agent, as the outside program tells it. */
export interface Question {
  id: string
  /** Which call it is about. */
  tool?: { messageID: string }
  questions: (Omit<EngineQuestion['questions'][number], 'multiple' | 'custom'> & {
    multiple?: boolean
    custom?: boolean
  })[]
}

/** The same in the form of both engines. */
export const questionOf = (session: Session, { id, questions }: Question): EngineQuestion => ({
  id,
  ...turnOf(session),
  questions: questions.map(one => ({ ...one, multiple: !!one.multiple, custom: one.custom !== false })),
})
