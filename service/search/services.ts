import * as v from 'valibot'
import type { SEARCH_KINDS, SearchProvider, saveSearch } from '../../common/console/platform'
import type { Taken } from '../../common/route'
import { Refusal } from '../api/refusal'
import { readJson } from '../json'
import { report } from '../log'
import type { KeyBox } from '../models/keys'
import { type Outside, readText } from '../models/outside'
import type { Settings } from '../settings'
import type { Store } from '../store'
import type { Search } from './question'
import { encyclopedia, type Found, keenable, tavily, type Vendor } from './vendors'

const VENDORS: Record<(typeof SEARCH_KINDS)[number], Vendor> = { tavily, keenable }

/** Milliseconds for a single service, since a reply waits for it. */
const PATIENCE = 3000
/** Milliseconds for which a service isn't asked after a failure, so that it doesn't slow down every reply. */
const REST = 60_000
const LONGEST_REST = 60 * REST
/** The most characters of a page's text. */
const LONGEST = 1500

interface Service {
  id: string
  vendor: Vendor
  key?: string
}

/** The platform's search services, in the order in which they are tried. The encyclopedia, which needs no key, is last. */
export const openServices = async (store: Store, keys: KeyBox, outside: Outside, settings: Settings) => {
  await store.makeTables({
    search_services: `id text primary key, kind text not null, label text not null, place integer not null, active integer not null,
      sealed_key text`,
  })
  const last: Service = { id: '', vendor: encyclopedia(settings.SEARCH_CONTACT) }
  // Each copy of the service keeps its own state, since vendors limit requests by address.
  const rests = new Map<string, number>()
  const busy = new Map<string, number>()

  const rows = async () =>
    (await store.execute('select * from search_services order by place, id')).rows.map(row => ({
      id: row.id,
      kind: row.kind as SearchProvider['kind'],
      label: row.label,
      order: row.place,
      active: !!row.active,
      key: row.sealed_key && keys.open(row.sealed_key, row.kind),
    }))

  const usable = async (): Promise<Service[]> => {
    const own = (await rows()).filter(({ active, kind, key }) => active && (key || kind === 'keenable'))
    return [...own.map(({ id, kind, key }) => ({ id, vendor: VENDORS[kind], key: key ?? undefined })), last]
  }

  const ask = async ({ vendor, key }: Service, search: Search, signal: AbortSignal): Promise<Found[]> => {
    const address = vendor.address(search, key)
    const answer = await outside(address, {
      method: vendor.body ? 'POST' : 'GET',
      body: vendor.body && JSON.stringify(vendor.body(search)),
      headers: vendor.headers(key),
      silence: PATIENCE,
      within: PATIENCE,
      signal,
    })
    const text = await readText(answer, 1024 * 1024)
    const status = answer.statusCode!
    if (status !== 200) {
      throw Object.assign(new Error(`status ${status}`), { rest: Number(answer.headers['retry-after']) * 1000 })
    }
    const read = v.safeParse(vendor.answer, readJson(text))
    // The error of the schema would bring what was found into the log.
    if (!read.success) throw new Error('an answer of another form')
    return read.output.slice(0, search.most).flatMap(({ title, url: place, text, date }) => {
      const url = URL.canParse(place, address) ? new URL(place, address) : null
      if (!url || !/^https?:$/.test(url.protocol) || !text) return []
      return [{ title: title.slice(0, 300), url: url.href, text: text.slice(0, LONGEST), date: date.slice(0, 30) }]
    })
  }

  return {
    async list(): Promise<SearchProvider[]> {
      return (await rows()).map(({ key, ...one }) => ({ ...one, hasKey: !!key }))
    },
    /** Without a new key the stored one stays, unless it is for another vendor. */
    async save({ id, kind, label, order, active, apiKey }: Taken<typeof saveSearch.body>) {
      await store.execute(
        `insert into search_services values (?1, ?2, ?3, ?4, ?5, ?6) on conflict (id) do update set
          sealed_key = coalesce(?6, iif(kind = ?2, sealed_key, null)), kind = ?2, label = ?3, place = ?4, active = ?5`,
        [id, kind, label || id, order, +active, apiKey ? keys.seal(apiKey, kind) : null],
      )
      rests.delete(id)
    },
    async remove(id: string) {
      const { rowsAffected } = await store.execute('delete from search_services where id = ?', [id])
      if (!rowsAffected) throw new Refusal(404, 'Este provedor de busca já não existe.')
    },
    /** The pages of the first service that finds any. Failures are logged, and the next service is tried. */
    async find(search: Search, signal: AbortSignal): Promise<Found[]> {
      for (const service of await usable()) {
        const { id, vendor } = service
        const running = busy.get(id) ?? 0
        const isBusy = !!vendor.atOnce && running >= vendor.atOnce
        const isResting = (rests.get(id) ?? 0) > Date.now()
        if (signal.aborted || isBusy || isResting) continue
        busy.set(id, running + 1)
        try {
          const found = await ask(service, search, signal)
          if (found.length) return found
        } catch (error) {
          if (signal.aborted) return []
          report(`[service] Web search ${id || 'without a key'}`, error)
          const { rest } = error as { rest?: number }
          rests.set(id, Date.now() + Math.min(rest || REST, LONGEST_REST))
        } finally {
          busy.set(id, busy.get(id)! - 1)
        }
      }
      return []
    },
  }
}
