import { type Keeper, type Kept, nothingKept } from '../../../common/mcp/kept'
import { edition } from '../../account/settings'
import { failure } from '../../kernel/language'
import { inOneWindow } from '../../kernel/one-window'
import { newShelf } from '../../kernel/shelf'

/** An account's encrypted data. The key can't be read out of the browser, and is deleted together with the record. */
interface Shelf {
  account: string
  key: CryptoKey
  iv: Uint8Array<ArrayBuffer>
  data: ArrayBuffer
}

const NAME = 'velmora-mcp'

const inShelf = newShelf(NAME, 'shelf')

/** The record of the signed-in account. Without a service, other accounts' records are stored under their ids. */
const readShelf = (name = 'shelf') => inShelf((all): IDBRequest<Shelf | undefined> => all.get(name))

const write = async (account: string, key: CryptoKey, kept: Kept) => {
  const iv = crypto.getRandomValues(new Uint8Array(12))
  const data = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, new TextEncoder().encode(JSON.stringify(kept)))
  await inShelf(shelf => shelf.put({ account, key, iv, data } satisfies Shelf, 'shelf'))
}

const readKept = async ({ key, iv, data }: Shelf): Promise<Kept> =>
  JSON.parse(new TextDecoder().decode(await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, key, data)))

/** Only one window works at a time, so that none overwrites the changes of another. */
const inTurn = <Result>(work: () => Promise<Result>) => inOneWindow(NAME, work)

/** The data if the browser has no database or no encryption for this page: it then lasts as long as the page. */
let loose: { account: string; kept: Kept } | null = null

let opened: Promise<unknown> = Promise.resolve()

/** Prepares the storage for an account. Another account's data is replaced, unless there is no service that has a copy of it. */
export const openKept = (account: string) => {
  opened = inTurn(async () => {
    const shelf = await readShelf()
    const isOther = !!shelf && shelf.account !== account
    if (isOther && !edition.backend) await inShelf(all => all.put(shelf, shelf.account))
    const own = isOther || !shelf ? await readShelf(account) : shelf
    if (own && (await readKept(own).catch(() => null))) return void (await inShelf(all => all.put(own, 'shelf')))
    const key = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt'])
    await write(account, key, nothingKept())
  }).catch(() => {
    loose = { account, kept: nothingKept() }
  })
}

export const dropKept = async () => {
  await opened
  if (!loose) await inTurn(() => inShelf(shelf => shelf.clear()))
  loose = null
}

/** Deletes all but the list of servers, which couldn't be restored without a copy at the service. */
export const dropKeys = (account: string) =>
  withKept(account, kept => Object.assign(kept, { ...nothingKept(), servers: kept.servers }))

/**
 * Lets `work` read and change the stored data, and resolves to its result. Null if `account` has signed out meanwhile. If
 * `account` is null, the data may be of any account.
 */
const withKept = async <Result>(account: string | null, work: (kept: Kept) => Result): Promise<Result | null> => {
  await opened
  if (loose) return loose.account === account ? work(loose.kept) : null
  return inTurn(async () => {
    const shelf = await readShelf()
    if (!shelf || (account !== null && shelf.account !== account)) return null
    const kept = await readKept(shelf)
    const before = JSON.stringify(kept)
    const result = work(kept)
    if (JSON.stringify(kept) === before) return result
    await write(shelf.account, shelf.key, kept).catch(() => {
      throw failure('Não foi possível salvar neste aparelho. Libere espaço e tente de novo; não feche esta janela.')
    })
    return result
  })
}

export const keeperOf = (account: string | null): Keeper => ({
  fetch,
  keep: work => withKept(account, work),
  inTurn: (what, work) => inOneWindow(`${NAME} ${what}`, work),
})
