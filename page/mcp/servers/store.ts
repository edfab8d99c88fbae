import { emptyMcpData, type McpData, type McpStore } from '../../../common/mcp/store'
import { edition } from '../../account/settings'
import { newFeatureDatabase } from '../../kernel/feature-database'
import { translatedError } from '../../kernel/language'
import { withLock } from '../../kernel/lock'

/** An account's encrypted data. The key can't be read out of the browser, and is deleted together with the record. */
interface EncryptedRecord {
  account: string
  key: CryptoKey
  iv: Uint8Array<ArrayBuffer>
  data: ArrayBuffer
}

const NAME = 'velmora-mcp'

const inDatabase = newFeatureDatabase(NAME, 'shelf')

/** The record of the signed-in account. Without a service, other accounts' records are stored under their ids. */
const readRecord = (name = 'shelf') => inDatabase((store): IDBRequest<EncryptedRecord | undefined> => store.get(name))

const write = async (account: string, key: CryptoKey, kept: McpData) => {
  const iv = crypto.getRandomValues(new Uint8Array(12))
  const data = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, new TextEncoder().encode(JSON.stringify(kept)))
  await inDatabase(store => store.put({ account, key, iv, data } satisfies EncryptedRecord, 'shelf'))
}

const decryptData = async ({ key, iv, data }: EncryptedRecord): Promise<McpData> =>
  JSON.parse(new TextDecoder().decode(await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, key, data)))

/** Only one window works at a time, so that none overwrites the changes of another. */
const withStoreLock = <Result>(work: () => Promise<Result>) => withLock(NAME, work)

/** The data if the browser has no database or no encryption for this page: it then lasts as long as the page. */
let dataInMemory: { account: string; kept: McpData } | null = null

let storeReady: Promise<unknown> = Promise.resolve()

/** Prepares the storage for an account. It replaces another account's data if the service has a copy, or else sets it aside. */
export const openStore = (account: string) => {
  storeReady = withStoreLock(async () => {
    const record = await readRecord()
    const isOther = !!record && record.account !== account
    if (isOther && !edition.backend) await inDatabase(store => store.put(record, record.account))
    const own = isOther || !record ? await readRecord(account) : record
    if (own && (await decryptData(own).catch(() => null)))
      return void (await inDatabase(store => store.put(own, 'shelf')))
    const key = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt'])
    await write(account, key, emptyMcpData())
  }).catch(() => {
    dataInMemory = { account, kept: emptyMcpData() }
  })
}

export const clearStore = async () => {
  await storeReady
  if (!dataInMemory) await withStoreLock(() => inDatabase(store => store.clear()))
  dataInMemory = null
}

/** Deletes all but the list of servers, which couldn't be restored without a copy at the service. */
export const clearKeys = (account: string) =>
  changeData(account, kept => Object.assign(kept, { ...emptyMcpData(), servers: kept.servers }))

/**
 * Lets `work` read and change the stored data, and resolves to its result. Null if `account` has signed out meanwhile. If
 * `account` is null, the data may be of any account.
 */
const changeData = async <Result>(account: string | null, work: (kept: McpData) => Result): Promise<Result | null> => {
  await storeReady
  if (dataInMemory) return dataInMemory.account === account ? work(dataInMemory.kept) : null
  return withStoreLock(async () => {
    const record = await readRecord()
    if (!record || (account !== null && record.account !== account)) return null
    const kept = await decryptData(record)
    const before = JSON.stringify(kept)
    const result = work(kept)
    if (JSON.stringify(kept) === before) return result
    await write(record.account, record.key, kept).catch(() => {
      throw translatedError(
        'Não foi possível salvar neste aparelho. Libere espaço e tente de novo; não feche esta janela.',
      )
    })
    return result
  })
}

export const storeOf = (account: string | null): McpStore => ({
  fetch,
  withData: work => changeData(account, work),
  runLocked: (what, work) => withLock(`${NAME} ${what}`, work),
})
