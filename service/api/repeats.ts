import type { Store } from '../store'
import { Refusal } from './refusal'

/** Milliseconds for which a request is remembered. Browsers repeat it at once, or when the device wakes up. */
const REMEMBERED_MS = 24 * 60 * 60_000

/** The most results that are kept in memory. Beyond that, the oldest go first. */
const MAX_RESULTS = 10_000

/**
 * Does the work of a request only when its id arrives for the first time, in all copies of the service. A repeat gets the result
 * of the first one. If another copy has that, or this one was restarted, it throws.
 */
export type DoOnce = <Result>(requestId: string, work: () => Promise<Result>) => Promise<Result>

export const openRepeats = async (store: Store): Promise<DoOnce> => {
  await store.makeTables({ unique_requests: 'id text primary key, arrived_at integer not null' })
  const results = new Map<string, Promise<unknown>>()

  const doFirst = async <Result>(id: string, work: () => Promise<Result>) => {
    const now = Date.now()
    const [, { rowsAffected }] = await store.batch(
      [
        ['delete from unique_requests where arrived_at < ?', [now - REMEMBERED_MS]],
        ['insert into unique_requests values (?, ?) on conflict do nothing', [id, now]],
      ],
      'write',
    )
    if (rowsAffected) return work()
    throw new Refusal(
      504,
      'A conexão caiu antes da resposta. Veja se o pedido já foi atendido antes de tentar de novo.',
    )
  }

  return <Result>(id: string, work: () => Promise<Result>) => {
    const known = results.get(id) as Promise<Result> | undefined
    if (known) return known
    const result = doFirst(id, work)
    results.set(id, result)
    if (results.size > MAX_RESULTS) results.delete(results.keys().next().value!)
    return result
  }
}
