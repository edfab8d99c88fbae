import { randomBytes } from 'node:crypto'
import { setTimeout as wait } from 'node:timers/promises'
import type { ModelProvider } from '../../common/models'
import { fillPlaces } from '../../common/text'
import type { CountedApi } from '../access'
import { payerOf } from '../api/members'
import { Refusal } from '../api/refusal'
import type { Caller } from '../api/route'
import { report, warnOperator } from '../log'
import { addColumn, type Store } from '../store'
import type { KeyBox } from './keys'
import { listModels } from './list-models'
import { isSameHost, type OutsideFetch } from './outside-fetch'
import type { ApiEntry } from './provider'
import { type StoredApi, updateModelList, withModels } from './stored-api'
import words from './words.json'

/** The owner of an API: a person by uid, an organisation by id, or the platform. */
export type Owner = `person:${string}` | `org:${string}` | 'platform'

/** An API that the caller may use, with all that is needed to call it. */
export interface UsableApi {
  provider: CountedApi & ModelProvider
  key?: string
  outside: OutsideFetch
  /** The API belongs to somebody else than the caller, who can't correct its settings. */
  isLent?: boolean
  /** Set if the service itself answers, by rules, with no model behind it. */
  demonstration?: true
}

interface Row {
  id: string
  owner: Owner
  asked: string
  record: StoredApi
  sealed_key: string | null
  version: number
  checked_at: number
  /** When a running service last had the API in its environment, in ms since 1970; 0 if a person added it. */
  from_setup: number
  /** While the environment has the API: the record and the key that a person had entered under its id before. */
  entered_record: string | null
  entered_key: string | null
}

/** Why an API fails, in English like the rest of the log. */
const reasonForLog = ({ refused: { error, values } }: Refusal) =>
  fillPlaces(words.find(({ pt }) => pt === error)?.en ?? error, values)

/** The environment variable that defines an API. */
const setupName = ({ asked }: Row) => `MODEL_API_${asked.toUpperCase()}`

/** The most APIs of one owner. Model lists are read one after the other: thousands of one owner would delay the rest. */
const MAX_APIS = 100

/** Milliseconds between two tries to read the model list of a platform API that has no models yet. */
const EMPTY_LIST_RETRY_MS = 60_000

/** Milliseconds that a request waits for a missing model list, and that have to pass before another one tries again. */
const LIST_WAIT_MS = 3000

/** Ids of the built-in APIs, and the one under which the use of all image APIs is counted. */
const RESERVED_IDS = ['ollama', 'demonstration', 'demonstration-image', 'standard-code', 'image']

const providerOf = ({ id, sealed_key, record: { listed, ...record } }: Row): ModelProvider => {
  return { ...record, id, hasKey: !!sealed_key, isDefault: false, modelsComplete: !!listed?.length }
}

export const openRegistry = async ({
  store,
  keys,
  ways,
  every,
  lease,
}: {
  store: Store
  keys: KeyBox
  /** `people` reaches the APIs that people add, and `operator` those of the environment, which may be on a private network. */
  ways: { people: OutsideFetch; operator: OutsideFetch }
  /** Milliseconds after which an API's model list is read again. */
  every: number
  /** Milliseconds that an API of the environment stays after the last copy of the service that had it. 0 with a single copy. */
  lease: number
}) => {
  await store.makeTables({
    model_apis: `id text primary key, owner text not null,
      asked text not null, -- the id that the owner gave it; another owner's API may have had it already
      record text not null, sealed_key text, from_setup integer not null, version integer not null default 1,
      checked_at integer not null default 0, created_at integer not null, unique (owner, asked)`,
    // The owners of removed APIs: figures of past days must still hide the ids of people's own APIs from others.
    former_apis: 'id text primary key, owner text not null',
  })
  for (const column of ['entered_record text', 'entered_key text']) await addColumn(store, 'model_apis', column)
  const rows = async (sql: string, args: (string | number)[]): Promise<Row[]> => {
    const found = await store.execute(`select * from model_apis ${sql}`, args)
    return found.rows.map(row => ({ ...row, record: JSON.parse(row.record) }))
  }
  const findOwn = async (owner: Owner, id: string): Promise<Row | undefined> =>
    (await rows('where owner = ? and (id = ? or asked = ?) order by id = ? desc limit 1', [owner, id, id, id]))[0]
  const fetchFor = (row: Row) => (row.from_setup ? ways.operator : ways.people)
  const keyOf = (row: Row) => {
    if (!row.sealed_key) return undefined
    const key = keys.open(row.sealed_key, new URL(row.record.baseUrl).host)
    if (key === null) {
      throw new Refusal(424, 'A chave guardada desta API não pode mais ser lida. Cadastre a chave de novo.')
    }
    return key
  }

  /** Refuses to change an API of the environment: the next start would undo the change. */
  const refuseIfFromSetup = (row?: Row) => {
    if (!row?.from_setup) return
    throw new Refusal(409, 'Esta API vem da configuração do serviço. Mude {nome} lá e reinicie o serviço.', {
      nome: setupName(row),
    })
  }

  /** Stores a new record, unless the API has been changed since `row` was read. */
  const write = async (row: Row, record: StoredApi) => {
    await store.execute('update model_apis set record = ?, version = version + 1 where id = ? and version = ?', [
      JSON.stringify(record),
      row.id,
      row.version,
    ])
  }

  const checkList = async (row: Row) => {
    const now = Date.now()
    await store.execute('update model_apis set checked_at = ? where id = ?', [now, row.id])
    const record: StoredApi = {
      ...row.record,
      modelsCheckedAt: now,
      modelsRefreshError: undefined,
      modelsRefreshValues: undefined,
    }
    try {
      const found = await listModels(fetchFor(row), record, keyOf(row))
      await write(row, found?.length ? updateModelList(record, found, now) : record)
    } catch (error) {
      if (!(error instanceof Refusal)) throw error
      const { error: modelsRefreshError, values: modelsRefreshValues } = error.refused
      if (closed) return
      await write(row, { ...record, modelsRefreshError, modelsRefreshValues })
      if (row.from_setup && modelsRefreshError !== row.record.modelsRefreshError)
        warnOperator(`${setupName(row)} doesn't tell its models: ${reasonForLog(error)}`)
    }
  }

  /**
   * Tries to read the model lists that are missing in `found`, for `LIST_WAIT_MS` at most, and returns the APIs as they are then.
   * A model server may have been started after this service.
   */
  const withLists = async (found: Row[]): Promise<Row[]> => {
    const missing = found.filter(
      row => providerOf(row).models.length === 0 && Math.abs(Date.now() - row.checked_at) > LIST_WAIT_MS,
    )
    if (!missing.length) return found
    await Promise.race([Promise.all(missing.map(checkList)), wait(LIST_WAIT_MS, undefined, { ref: false })])
    return rows(
      `where id in (${found.map(() => '?')}) order by created_at, id`,
      found.map(({ id }) => id),
    )
  }

  let closed = false
  let nap = new AbortController()
  /** Keeps all model lists up to date, one at a time, so that neither the service nor a vendor gets all requests at once. */
  const checkLists = async () => {
    while (!closed) {
      nap = new AbortController()
      try {
        // A platform API without models is tried sooner: people may have no other AI, and the network may come up late.
        const [row] = await rows(
          // A time in the future was written before the clock was corrected.
          `where checked_at <= ? or checked_at > ? or (checked_at <= ? and owner = 'platform' and record ->> 'models' = '[]')
            order by checked_at limit 1`,
          [Date.now() - every, Date.now() + EMPTY_LIST_RETRY_MS, Date.now() - EMPTY_LIST_RETRY_MS],
        )
        if (row) {
          await checkList(row)
          continue
        }
      } catch (error) {
        report('[service] Model lists', error)
      }
      // `nap.abort()` ends the wait early, such as when an API was saved.
      await wait(Math.min(every, 30_000), undefined, { ref: false, signal: nap.signal }).catch(() => {})
    }
  }

  const ownersFor = ({ uid, member }: Caller): Owner[] => {
    if (!member) return [`person:${uid}`]
    const { orgId } = payerOf(member)
    return [`person:${uid}`, ...(orgId ? [`org:${orgId}` as const] : []), 'platform']
  }
  const mayUse = ({ owner, record }: Row, caller: Caller) =>
    record.active &&
    ownersFor(caller).includes(owner) &&
    (owner !== 'platform' || record.shared || caller.member?.role === 'superadmin')

  /** The `checked_at` that makes a list due now, yet behind those that are waiting, however often its owner saves the API. */
  const due = () => Date.now() - every

  /**
   * Reaches an API for people who don't own it. They can't correct its settings, so failures go to the service's log, and its
   * model list is read again: if that fails too, the owner sees why beside the API.
   */
  const lentFetch =
    (row: Row): OutsideFetch =>
    async (address, request) => {
      const warn = async (problem: string, kind = problem) => {
        if (!warnOperator(`The model API ${row.id} fails: ${problem}`, `${row.id}: ${kind}`)) return
        await store.execute('update model_apis set checked_at = ? where id = ?', [due(), row.id])
        nap.abort()
      }
      const answer = await fetchFor(row)(address, request).catch(async error => {
        if (!(error instanceof Refusal)) throw error
        const { error: kind, values, after } = error.refused
        await warn(reasonForLog(error), kind)
        // The API's address, and the one that it redirects to, are for its owner only.
        const erro = values?.erro ?? (values?.endereco && 'redirect')
        const text = 'Não foi possível conectar à API ({erro}). Avise quem a administra, ou escolha outra IA.'
        throw erro ? new Refusal(424, text, { erro }, after) : error
      })
      const status = answer.statusCode!
      if ([401, 402, 403, 404, 429].includes(status) || status >= 500) await warn(`status ${status}`)
      return answer
    }

  const save = async (owner: Owner, { apiKey, ...entry }: ApiEntry, fromSetup: boolean): Promise<string> => {
    const { id: asked, ...fields } = entry
    const old = await findOwn(owner, asked)
    const oldRecord = old?.record
    const url = new URL(fields.baseUrl)
    const sameHost = !!oldRecord && isSameHost(new URL(oldRecord.baseUrl), url)
    if (!apiKey && old?.sealed_key && !sameHost && !fromSetup) {
      throw new Refusal(400, 'O endereço desta API mudou: digite a chave de novo.')
    }
    const sealed = apiKey ? keys.seal(apiKey, url.host) : sameHost ? old.sealed_key : null
    // On the same host, what the API said of its models stays.
    const record: StoredApi = { ...(sameHost && oldRecord.kind === fields.kind && oldRecord), ...fields }
    // `checkList` logs only new errors. Without the old one, it reports a wrong setup again at each start.
    if (fromSetup) Object.assign(record, { modelsRefreshError: undefined, modelsRefreshValues: undefined })
    // If the owner names no models, those of the last list count, even while the list can't be read.
    if (record.listed && !fields.models.length) Object.assign(record, withModels(record, record.listed))
    if (old) {
      // `iif` keeps what a person has entered, once: another copy of the service may have the variable, too.
      await store.execute(
        `update model_apis set entered_record = iif(from_setup = 0 and ?3 > 0, record, entered_record),
            entered_key = iif(from_setup = 0 and ?3 > 0, sealed_key, entered_key),
            record = ?1, sealed_key = ?2, from_setup = ?3, version = version + 1, checked_at = ?4
          where id = ?5`,
        [JSON.stringify(record), sealed, fromSetup ? Date.now() : 0, due(), old.id],
      )
      return old.id
    }
    for (let id = asked; ; id = `${asked}-${randomBytes(3).toString('hex')}`) {
      if (RESERVED_IDS.includes(id)) continue
      // A person's API doesn't take the id of one that was removed for everybody: its quotas and figures would count for it.
      const { rowsAffected } = await store.execute(
        `insert into model_apis (id, owner, asked, record, sealed_key, from_setup, checked_at, created_at)
          select ?1, ?2, ?, ?, ?, ?, ?, ? where ?2 not like 'person:%'
            or not exists (select 1 from former_apis where id = ?1 and owner not like 'person:%')
          on conflict do nothing`,
        [id, owner, asked, JSON.stringify(record), sealed, fromSetup ? Date.now() : 0, due(), Date.now()],
      )
      if (rowsAffected) return id
      // The id may be taken because the same owner has just saved this API in another request.
      if (await findOwn(owner, asked)) return save(owner, { apiKey, ...entry }, fromSetup)
    }
  }

  let renewTimer: NodeJS.Timeout | undefined
  const checking = checkLists()
  return {
    async owned(owner: Owner) {
      return (await rows('where owner = ? order by created_at, id', [owner])).map(providerOf)
    },
    /** The active APIs that the caller may use: their own first, then the organisation's and the platform's. */
    async offered(caller: Caller): Promise<ModelProvider[]> {
      const owners = ownersFor(caller)
      const found = await rows(`where owner in (${owners.map(() => '?')}) order by created_at, id`, owners)
      return (await withLists(found.filter(row => mayUse(row, caller))))
        .sort((a, b) => owners.indexOf(a.owner) - owners.indexOf(b.owner))
        .map(row => ({ ...providerOf(row), ...(row.owner !== owners[0] && { baseUrl: '' }) }))
    },
    /** Null if the API is removed, switched off or not for this caller. */
    async usable(caller: Caller, id: string): Promise<UsableApi | null> {
      const found = await rows('where id = ?', [id])
      const [row] = await withLists(found.filter(row => mayUse(row, caller)))
      if (!row) return null
      const isLent = row.owner !== `person:${caller.uid}`
      return {
        provider: { ...providerOf(row), isOwn: !isLent },
        key: keyOf(row),
        outside: (isLent ? lentFetch : fetchFor)(row),
        isLent,
      }
    },
    /** The stored key, to try an API out at `baseUrl`. Throws if that is on another host than the stored API. */
    async keyFor(owner: Owner, id: string, baseUrl: string) {
      const row = await findOwn(owner, id)
      if (!row?.sealed_key) return undefined
      if (!isSameHost(new URL(row.record.baseUrl), new URL(baseUrl))) {
        throw new Refusal(400, 'A chave guardada é de outro endereço: digite a chave para testar este.')
      }
      return keyOf(row)
    },
    /** Adds an API, or replaces the one that its owner calls by the same id. */
    async save(owner: Owner, entry: ApiEntry) {
      const old = await findOwn(owner, entry.id)
      refuseIfFromSetup(old)
      if (!old && (await rows('where owner = ?', [owner])).length >= MAX_APIS)
        throw new Refusal(400, 'Já há {n} APIs aqui. Remova uma para adicionar outra.', { n: MAX_APIS })
      const id = await save(owner, entry, false)
      // Without models there is nothing to choose from, so wait for the list. Otherwise it is read in the background.
      const [row] = await rows('where id = ?', [id])
      if (row && !entry.models.length) await checkList(row)
      // The owner enters a new key because the last check failed, and looks whether that has helped.
      else if (entry.apiKey && row?.record.modelsRefreshError)
        await Promise.race([checkList(row), wait(LIST_WAIT_MS, undefined, { ref: false })])
      else nap.abort()
    },
    async remove(owner: Owner, id: string) {
      const row = await findOwn(owner, id)
      if (!row) throw new Refusal(404, 'Esta API já não existe.')
      refuseIfFromSetup(row)
      await store.batch(
        [
          ['insert or replace into former_apis values (?, ?)', [row.id, row.owner]],
          ['delete from model_apis where id = ?', [row.id]],
        ],
        'write',
      )
    },
    async acknowledge(owner: Owner, id: string) {
      const row = await findOwn(owner, id)
      const { modelUpdate } = row?.record ?? {}
      if (modelUpdate) await write(row!, { ...row!.record, modelUpdate: { ...modelUpdate, unread: false } })
    },
    /** The platform's APIs from the environment. */
    async fromSetup() {
      return (await rows('where from_setup > 0', [])).map(providerOf)
    },
    /**
     * Replaces the APIs of the environment with `entries`, except for those that other copies of the service still have. Those
     * that had taken the place of a person's entry give it back, switched off.
     */
    async setUp(entries: ApiEntry[]) {
      const ids: string[] = []
      for (const entry of entries) ids.push(await save('platform', entry, true))
      const renew = () => {
        const now = Date.now()
        const ours = `id in (${ids.map(() => '?')})`
        const isOutdated = `where from_setup > 0 and from_setup <= ? and not ${ours}`
        return store.batch(
          [
            // An entry that was given back meanwhile stays the person's.
            [`update model_apis set from_setup = ? where from_setup > 0 and ${ours}`, [now, ...ids]],
            [
              `update model_apis set record = json_set(entered_record, '$.active', json('false')), sealed_key = entered_key,
                  entered_record = null, entered_key = null, from_setup = 0, version = version + 1
                ${isOutdated} and entered_record is not null`,
              [now - lease, ...ids],
            ],
            [
              `insert or replace into former_apis select id, owner from model_apis ${isOutdated}`,
              [now - lease, ...ids],
            ],
            [`delete from model_apis ${isOutdated}`, [now - lease, ...ids]],
          ],
          'write',
        )
      }
      await renew()
      if (lease)
        renewTimer = setInterval(() => renew().catch(error => report('[service] Model APIs', error)), lease / 5)
      nap.abort()
    },
    async close() {
      closed = true
      clearInterval(renewTimer)
      nap.abort()
      await checking
    },
  }
}
