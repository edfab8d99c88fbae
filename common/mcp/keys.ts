import type { Server } from './client'
import { McpFailure } from './failure'
import type { Keeper } from './kept'
import { renew } from './login'

/** A key is renewed this long before it expires, in ms. */
const MARGIN = 30_000

/** The copy of servers and keys that the account's devices share. */
export interface Copy {
  /** Sends the changes of this device. */
  push(): void
  /** Loads the changes of other devices, unless that was done a short while ago. `atOnce` always loads them. */
  pull(atOnce?: boolean): Promise<void>
}

const keyTo = ({ keep }: Keeper, url: string) => keep(({ keys }) => keys[url])

/** Renews a key if the provider allows it, and returns the one to use. Only one of several windows sends the request. */
const renewed = (keeper: Keeper, url: string, old: string, copy: Copy) =>
  keeper.inTurn(url, async () => {
    const key = await keyTo(keeper, url)
    if (key?.access !== old || !key.refresh || !key.from) return key?.access
    const { provider, client } = key.from
    const token = await renew(keeper.fetch, provider, client, key.refresh, url).catch(() => null)
    if (!token) return old
    await keeper.keep(({ keys }) => {
      keys[url] = { ...token, from: key.from }
    })
    copy.push()
    return token.access
  })

/** After a refusal, looks whether another device has a newer key. */
const newerKey = async (keeper: Keeper, url: string, refused: string, copy: Copy) => {
  await keeper.keep(({ keys }) => {
    if (keys[url]?.access === refused) keys[url].refused = true
  })
  await copy.pull(true)
  return (await keyTo(keeper, url))?.access
}

/** Runs `work` with the account's key to a server. A key that has expired or is refused is replaced once. */
export const withKey = async <Result>(
  keeper: Keeper,
  url: string,
  copy: Copy,
  work: (server: Server) => Promise<Result>,
) => {
  const key = await keyTo(keeper, url)
  const isOver = key?.refresh && key.until && key.until - MARGIN < Date.now()
  const token = isOver ? await renewed(keeper, url, key.access, copy) : key?.access
  try {
    return await work({ url, token })
  } catch (error) {
    if (!(error instanceof McpFailure) || error.reason !== 'login' || !token) throw error
    let next = key?.refresh ? await renewed(keeper, url, token, copy) : token
    if (next === token) next = await newerKey(keeper, url, token, copy)
    if (!next || next === token) throw error
    return work({ url, token: next })
  }
}
