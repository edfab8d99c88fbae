import type { Context } from 'hono'
import { ADDRESS, networkOf } from '../caller'
import { openLines } from '../line'
import type { Store } from '../store'
import { Refusal } from './refusal'

/** So many wrong codes may be tried in a row, and after so many milliseconds one try comes back. */
const TRIES = 100
const EACH = 20_000

/**
 * Looks whether a code opens something, for anybody who knows it. Whoever guesses runs out of tries, whichever copy of the
 * service they ask.
 */
export type TryCode = <Found>(context: Context, look: () => Promise<Found | null>) => Promise<Found | null>

export const openAttempts = async (store: Store): Promise<TryCode> => {
  await store.execute(
    'create table if not exists code_attempts (network text primary key, restored_at integer not null) strict',
  )
  const inLine = openLines()

  const tryOnce = async <Found>(network: string, look: () => Promise<Found | null>) => {
    const now = Date.now()
    const [, { rowsAffected }] = await store.batch(
      [
        { sql: 'delete from code_attempts where restored_at < ?', args: [now] },
        {
          sql: `insert into code_attempts values (?1, ?2 + ${EACH}) on conflict do update set restored_at = restored_at + ${EACH}
            where restored_at < ?2 + ${(TRIES - 1) * EACH}`,
          args: [network, now],
        },
      ],
      'write',
    )
    if (!rowsAffected) throw new Refusal(429, 'Muitas tentativas. Tente novamente em alguns minutos.')
    const found = await look()
    if (found) {
      const sql = `update code_attempts set restored_at = restored_at - ${EACH} where network = ?`
      await store.execute({ sql, args: [network] })
    }
    return found
  }

  return (context, look) => {
    const network = networkOf(context.req.header(ADDRESS) ?? '')
    // Who was right gets the try back before the next one is counted.
    return inLine(network, () => tryOnce(network, look))
  }
}
