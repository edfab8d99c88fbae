import { randomBytes } from 'node:crypto'
import { delay } from '../../common/delay'
import type { PictureState } from '../../common/pictures'
import type { Expense } from '../access'
import type { Usage } from '../access/usage'
import { Refusal } from '../api/refusal'
import { asRefusal } from '../api/route'
import { report } from '../log'
import type { Store } from '../store'
import { PICTURE_KEPT_MS } from './image-store'

/** Milliseconds between two signs of life, and without any after which the copy of the service that made a picture has ended. */
const SIGN_EVERY_MS = 10_000
const GONE_AFTER_MS = 60_000

/** Milliseconds that a question waits for a picture to be ready, so that people see it sooner, and of each of its steps. */
const MAX_WAIT_MS = 10_000
const WAIT_STEP_MS = 500

const serviceEnded = () => new Refusal(500, 'O serviço falhou. Tente de novo em instantes.')

/**
 * Pictures that take longer than the request for them: the service goes on, and whoever knows the task's id can ask for the
 * outcome, at any copy of the service.
 */
export const openSlowPictures = async (store: Store, usage: Usage) => {
  await store.makeTables({
    slow_pictures: `task text primary key, place text not null, -- where the picture was counted
      outcome text, -- null until it has ended
      alive_at integer not null -- when the copy of the service that makes it last gave a sign of life
    `,
  })
  const underWay = new Map<string, Promise<void>>()
  const closing = new AbortController()

  /** Stores the outcome, unless there is one already, and refunds a failed picture. */
  const end = async (task: string, outcome: PictureState) => {
    const { rows } = await store.execute(
      'update slow_pictures set outcome = ? where task = ? and outcome is null returning place',
      [JSON.stringify(outcome), task],
    )
    if (rows.length && outcome.status === 'FAILED') usage.correct(JSON.parse(rows[0].place), { images: -1 })
  }

  const failed = ({ refused, status }: Refusal): PictureState => ({ status: 'FAILED', refused: { ...refused, status } })

  return {
    /** Aborted when the service ends. */
    closing: closing.signal,
    /** Takes a picture that is being made, and resolves to the id of its task. */
    async add(picture: Promise<{ imageUrl: string }>, { usageKey }: Expense) {
      const task = randomBytes(18).toString('base64url')
      const outcome = picture.then(
        (made): PictureState => ({ status: 'SUCCEEDED', ...made }),
        error => failed(closing.signal.aborted ? serviceEnded() : asRefusal(error, 'A slow picture')),
      )
      const now = Date.now()
      await store.batch(
        [
          ['delete from slow_pictures where alive_at < ?', [now - PICTURE_KEPT_MS]],
          ['insert into slow_pictures values (?, ?, null, ?)', [task, JSON.stringify(usageKey), now]],
        ],
        'write',
      )
      const reportError = (error: unknown) => report('[service] Slow pictures', error)
      const signOfLife = setInterval(() => {
        store.execute('update slow_pictures set alive_at = ? where task = ?', [Date.now(), task]).catch(reportError)
      }, SIGN_EVERY_MS)
      const ended = outcome
        .then(result => end(task, result))
        .catch(reportError)
        .finally(() => {
          clearInterval(signOfLife)
          underWay.delete(task)
        })
      underWay.set(task, ended)
      return task
    },
    /**
     * The state of a task, after a short wait if the picture isn't ready; null if the id is of no task here, or its picture isn't
     * kept any more.
     */
    async find(task: string, signal: AbortSignal): Promise<PictureState | null> {
      for (const until = Date.now() + MAX_WAIT_MS; ; await delay(WAIT_STEP_MS, signal)) {
        const sql = 'select alive_at, outcome from slow_pictures where task = ?'
        const [row] = (await store.execute(sql, [task])).rows
        if (!row) return null
        if (row.outcome) return row.alive_at < Date.now() - PICTURE_KEPT_MS ? null : JSON.parse(row.outcome)
        // After the machine has slept, the signs of this copy are late.
        if (row.alive_at < Date.now() - GONE_AFTER_MS && !underWay.has(task)) await end(task, failed(serviceEnded()))
        else if (Date.now() > until) return { status: 'RUNNING' }
      }
    },
    /** Ends all that this copy of the service is making. */
    async close() {
      closing.abort()
      await Promise.all(underWay.values())
    },
  }
}

export type SlowPictures = Awaited<ReturnType<typeof openSlowPictures>>
