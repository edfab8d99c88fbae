import { type Keeper, type Kept, nothingKept } from '../../../common/mcp/kept'
import { edition } from '../../account/settings'
import { failure } from '../../kernel/language'
import { inOneWindow } from '../../kernel/one-window'
import { newShelf } from '../../kernel/shelf'

/** The one account of this device. Its key never leaves the browser, and goes with the record. */
interface Shelf {
  account: string
  key: CryptoKey
  iv: Uint8Array<ArrayBuffer>
  data: ArrayBuffer
}

const NAME = 'velmora-mcp'

const inShelf = newShelf(NAME, 'shelf')

/** That of the account which is signed in; without a service, those of the others stand under their ids. */
const readShelf = (name = 'shelf') => inShelf((all): IDBRequest<Shelf | undefined> => all.get(name))

const write = async (account: string, key: CryptoKey, kept: Kept) => {
  const iv = crypto.getRandomValues(new Uint8Array(12))
  const data = await crypto.subtle.encrypt({ name: 'AES-GCM', iv }, key, new TextEncoder().encode(JSON.stringify(kept)))
  await inShelf(shelf => shelf.put({ account, key, iv, data } satisfies Shelf, 'shelf'))
}

const readKept = async ({ key, iv, data }: Shelf): Promise<Kept> =>
  JSON.parse(new TextDecoder().decode(await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, key, data)))

/** Windows take turns: what one of them changes builds on what the others did. */
const inTurn = <Result>(work: () => Promise<Result>) => inOneWindow(NAME, work)

/** Where the browser has no database or no encryption for this page, things last as long as the page. */
let loose: { account: string; kept: Kept } | null = null

let opened: Promise<unknown> = Promise.resolve()

/** Begins to keep things for an account. What another one left here goes, unless nobody else has it. */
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

/** Leaves the list of servers, where no account's copy would bring it back. */
export const dropKeys = (account: string) =>
  withKept(account, kept => Object.assign(kept, { ...nothingKept(), servers: kept.servers }))

/**
 * Lets `work` read and change what is kept, and gives what it answers. Null when that account has signed out meanwhile;
 * without an account, whichever is here.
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
