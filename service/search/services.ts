import * as v from 'valibot'
import type { SEARCH_KINDS, SearchProvider, saveSearch } from '../../common/console/platform'
import type { ValidBody } from '../../common/route'
import { beginning } from '../../common/text'
import { Refusal } from '../api/refusal'
import { readJson } from '../json'
import { report } from '../log'
import type { KeyBox } from '../models/keys'
import { type OutsideFetch, readText } from '../models/outside-fetch'
import type { Settings } from '../settings'
import type { Store } from '../store'
import type { Search } from './question'
import { encyclopedia, type FoundPage, keenable, tavily, type Vendor } from './vendors'

const VENDORS: Record<(typeof SEARCH_KINDS)[number], Vendor> = { tavily, keenable }

/** Milliseconds for a single service, since a reply waits for it. */
const TIMEOUT_MS = 3000
/** Milliseconds for which a service isn't asked after a failure, so that it doesn't slow down every reply. */
const RETRY_AFTER_MS = 60_000
const MAX_RETRY_AFTER_MS = 60 * RETRY_AFTER_MS
/** The most characters of a page's text. */
const MAX_PAGE_CHARS = 1500

interface Service {
  id: string
  vendor: Vendor
  key?: string
}

/** The platform's search services, in the order in which they are tried. The encyclopedia, which needs no key, is last. */
export const openSearchServices = async (store: Store, keys: KeyBox, outside: OutsideFetch, settings: Settings) => {
  await store.makeTables({
    search_services: `id text primary key, kind text not null, label text not null, place integer not null, active integer not null,
      sealed_key text`,
  })
  const fallback: Service = { id: '', vendor: encyclopedia(settings.SEARCH_CONTACT) }
  // Each copy of the service keeps its own state, since vendors limit requests by address.
  const pausedUntil = new Map<string, number>()
  const runningRequests = new Map<string, number>()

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
    const configured = (await rows()).filter(({ active, kind, key }) => active && (key || kind === 'keenable'))
    return [...configured.map(({ id, kind, key }) => ({ id, vendor: VENDORS[kind], key: key ?? undefined })), fallback]
  }

  const ask = async ({ vendor, key }: Service, search: Search, signal: AbortSignal): Promise<FoundPage[]> => {
    const address = vendor.address(search, key)
    const answer = await outside(address, {
      method: vendor.body ? 'POST' : 'GET',
      body: vendor.body && JSON.stringify(vendor.body(search)),
      headers: vendor.headers(key),
      mayRepeat: true,
      silenceTimeoutMs: TIMEOUT_MS,
      timeoutMs: TIMEOUT_MS,
      signal,
    })
    const text = await readText(answer, 1024 * 1024)
    const status = answer.statusCode!
    if (status !== 200) {
      throw Object.assign(new Error(`status ${status}`), { rest: Number(answer.headers['retry-after']) * 1000 })
    }
    const parsed = v.safeParse(vendor.answer, readJson(text))
    // The error of the schema would bring what was found into the log.
    if (!parsed.success) throw new Error('an answer of another form')
    return parsed.output.slice(0, search.most).flatMap(({ title, url: link, text, date }) => {
      const url = URL.canParse(link, address) ? new URL(link, address) : null
      if (!url || !/^https?:$/.test(url.protocol) || !text) return []
      return [
        { title: title.slice(0, 300), url: url.href, text: beginning(text, MAX_PAGE_CHARS), date: date.slice(0, 30) },
      ]
    })
  }

  return {
    async list(): Promise<SearchProvider[]> {
      return (await rows()).map(({ key, ...one }) => ({ ...one, hasKey: !!key }))
    },
    /** Without a new key the stored one stays, unless it is for another vendor. */
    async save({ id, kind, label, order, active, apiKey }: ValidBody<typeof saveSearch.body>) {
      await store.execute(
        `insert into search_services values (?1, ?2, ?3, ?4, ?5, ?6) on conflict (id) do update set
          sealed_key = coalesce(?6, iif(kind = ?2, sealed_key, null)), kind = ?2, label = ?3, place = ?4, active = ?5`,
        [id, kind, label || id, order, +active, apiKey ? keys.seal(apiKey, kind) : null],
      )
      pausedUntil.delete(id)
    },
    async remove(id: string) {
      const { rowsAffected } = await store.execute('delete from search_services where id = ?', [id])
      if (!rowsAffected) throw new Refusal(404, 'Este provedor de busca já não existe.')
    },
    /** The pages of the first service that finds any. Failures are logged, and the next service is tried. */
    async find(search: Search, signal: AbortSignal): Promise<FoundPage[]> {
      for (const service of await usable()) {
        const { id, vendor } = service
        const running = runningRequests.get(id) ?? 0
        const isBusy = !!vendor.atOnce && running >= vendor.atOnce
        const isPaused = (pausedUntil.get(id) ?? 0) > Date.now()
        if (signal.aborted || isBusy || isPaused) continue
        runningRequests.set(id, running + 1)
        try {
          const found = await ask(service, search, signal)
          if (found.length) return found
        } catch (error) {
          if (signal.aborted) return []
          report(`[service] Web search ${id || 'without a key'}`, error)
          const { rest } = error as { rest?: number }
          pausedUntil.set(id, Date.now() + Math.min(rest || RETRY_AFTER_MS, MAX_RETRY_AFTER_MS))
        } finally {
          runningRequests.set(id, runningRequests.get(id)! - 1)
        }
      }
      return []
    },
  }
}
