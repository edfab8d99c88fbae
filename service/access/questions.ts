import { createHash, randomUUID } from 'node:crypto'
import type { Store } from '../store'

/** Milliseconds for which an agent's steps belong to one question. */
const QUESTION_MS = 24 * 60 * 60 * 1000

/**
 * The questions that people's agents are working on, so that only requests for one of these count as steps. A question is
 * stored as a hash, once for each agent that was asked it: somebody may tell three of them to continue.
 */
export const openQuestions = async (store: Store, now: () => number) => {
  await store.execute(
    `create table if not exists agent_questions (
      uid text not null, mark text not null, asked_at integer not null, primary key (uid, mark)
    ) strict, without rowid`,
  )
  const markOf = (question: string) => createHash('sha256').update(question).digest('base64url')
  return {
    async has(uid: string, question: string) {
      const sql = 'select 1 from agent_questions where uid = ? and instr(mark, ?) = 1 and asked_at > ?'
      return (await store.execute(sql, [uid, markOf(question), now() - QUESTION_MS])).rows.length > 0
    },
    /** Removes a question for one of the agents that were asked it. */
    async remove(uid: string, question: string) {
      const sql = `delete from agent_questions where uid = ?1 and mark =
        (select mark from agent_questions where uid = ?1 and instr(mark, ?2) = 1 order by asked_at limit 1)`
      await store.execute(sql, [uid, markOf(question)])
    },
    async add(uid: string, question: string) {
      const mark = `${markOf(question)} ${randomUUID()}`
      await store.batch(
        [
          ['delete from agent_questions where uid = ? and asked_at <= ?', [uid, now() - QUESTION_MS]],
          ['insert into agent_questions values (?, ?, ?)', [uid, mark, now()]],
        ],
        'write',
      )
    },
  }
}
