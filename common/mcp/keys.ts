import type { Server } from './client'
import { McpFailure } from './failure'
import type { Keeper } from './kept'
import { renew } from './login'

/** A key counts as over this long before it is, in ms. */
const MARGIN = 30_000

/** The account's copy of its servers and keys, as other devices see it. */
export interface Copy {
  /** Gives the account what is new on this device. */
  push(): void
  /** Takes over what the account has: now and then, or at once. */
  pull(atOnce?: boolean): Promise<void>
}

const keyTo = ({ keep }: Keeper, url: string) => keep(({ keys }) => keys[url])

/** Renews a key where the provider lets it. Of several windows one asks for all. */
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

/** The key that another device got since this one was refused. */
const newerKey = async (keeper: Keeper, url: string, refused: string, copy: Copy) => {
  await keeper.keep(({ keys }) => {
    if (keys[url]?.access === refused) keys[url].refused = true
  })
  await copy.pull(true)
  return (await keyTo(keeper, url))?.access
}

/** Does something with a server, with the account's key to it. One that is over is replaced, once. */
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
