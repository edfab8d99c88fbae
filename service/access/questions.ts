import { createHash } from 'node:crypto'
import type { Store } from '../store'

/** Milliseconds for which an agent goes on from one question. */
const KEPT = 24 * 60 * 60 * 1000

/** What people's agents are at work on, by its mark alone, so that only what goes on from it counts as its step. */
export const openQuestions = async (store: Store, now: () => number) => {
  await store.execute(
    `create table if not exists agent_questions (
      uid text not null, mark text not null, asked_at integer not null, primary key (uid, mark)
    ) strict, without rowid`,
  )
  const markOf = (question: string) => createHash('sha256').update(question).digest('base64url')
  return {
    async has(uid: string, question: string) {
      const sql = 'select 1 from agent_questions where uid = ? and mark = ? and asked_at > ?'
      return (await store.execute({ sql, args: [uid, markOf(question), now() - KEPT] })).rows.length > 0
    },
    async remove(uid: string, question: string) {
      const sql = 'delete from agent_questions where uid = ? and mark = ?'
      await store.execute({ sql, args: [uid, markOf(question)] })
    },
    async add(uid: string, question: string) {
      await store.batch(
        [
          { sql: 'delete from agent_questions where uid = ? and asked_at <= ?', args: [uid, now() - KEPT] },
          { sql: 'insert or replace into agent_questions values (?, ?, ?)', args: [uid, markOf(question), now()] },
        ],
        'write',
      )
    },
  }
}
