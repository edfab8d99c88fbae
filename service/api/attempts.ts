import type { Context } from 'hono'
import { ADDRESS_HEADER, type Network, networksOf } from '../caller'
import { openQueues } from '../queues'
import type { Statement, Store } from '../store'
import { Refusal } from './refusal'

/** How many wrong codes may be tried in a row, and milliseconds after which one try is restored. */
const TRIES = 100
const TRY_RESTORE_MS = 20_000

/**
 * Runs `look`, which finds what a code opens, and resolves to its result. A wrong code, for which that is null, uses up a try of
 * the caller's network, in all copies of the service. Throws when none is left.
 */
export type TryCode = <Found>(context: Context, look: () => Promise<Found | null>) => Promise<Found | null>

export const openAttempts = async (store: Store): Promise<TryCode> => {
  await store.makeTables({ code_attempts: 'network text primary key, restored_at integer not null' })
  const enqueue = openQueues()

  const tryOnce = async <Found>(networks: Network[], look: () => Promise<Found | null>) => {
    const now = Date.now()
    const results = await store.batch(
      [
        ['delete from code_attempts where restored_at < ?', [now]],
        // Each network only if the narrower one before it had a try left: a caller without tries uses up nobody else's.
        ...networks.map(
          ({ name, size }, at): Statement => [
            `insert into code_attempts select ?1, ?2 + ?3 where ?4 or changes() > 0
            on conflict do update set restored_at = restored_at + ?3 where restored_at + ?3 <= ?2 + ${TRIES * TRY_RESTORE_MS}`,
            [name, now, Math.round(TRY_RESTORE_MS / size), Number(at === 0)],
          ],
        ),
      ],
      'write',
    )
    if (!results.at(-1)!.rowsAffected) throw new Refusal(429, 'Muitas tentativas. Tente novamente em alguns minutos.')
    const found = await look()
    if (found)
      await store.batch(
        networks.map(({ name, size }) => [
          'update code_attempts set restored_at = restored_at - ? where network = ?',
          [Math.round(TRY_RESTORE_MS / size), name],
        ]),
        'write',
      )
    return found
  }

  return (context, look) => {
    const networks = networksOf(context.req.header(ADDRESS_HEADER) ?? '')
    // One at a time, so that a right code gives its try back before the next one is counted.
    return enqueue(networks[0]!.name, () => tryOnce(networks, look))
  }
}
