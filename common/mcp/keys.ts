import type { Server } from './client'
import { McpFailure } from './failure'
import { renewToken } from './login'
import type { McpStore } from './store'

/** A key is renewed this long before it expires, in ms. */
const RENEWAL_MARGIN_MS = 30_000

/** The copy of servers and keys that the account's devices share. */
export interface AccountCopy {
  /** Sends the changes of this device. */
  push(): void
  /** Loads the changes of other devices, unless that was done a short while ago. `atOnce` always loads them. */
  pull(atOnce?: boolean): Promise<void>
}

const keyTo = ({ withData }: McpStore, url: string) => withData(({ keys }) => keys[url])

/** Renews a key if the provider allows it, and returns the one to use. Only one of several windows sends the request. */
const renewKey = (store: McpStore, url: string, old: string, copy: AccountCopy) =>
  store.runLocked(url, async () => {
    const key = await keyTo(store, url)
    if (key?.access !== old || !key.refresh || !key.from) return key?.access
    const { provider, client } = key.from
    const token = await renewToken(store.fetch, provider, client, key.refresh, url).catch(() => null)
    if (!token) return old
    await store.withData(({ keys }) => {
      keys[url] = { ...token, from: key.from }
    })
    copy.push()
    return token.access
  })

/** After a refusal, looks whether another device has a newer key. */
const newerKey = async (store: McpStore, url: string, refused: string, copy: AccountCopy) => {
  await store.withData(({ keys }) => {
    if (keys[url]?.access === refused) keys[url].refused = true
  })
  await copy.pull(true)
  return (await keyTo(store, url))?.access
}

/** Runs `work` with the account's key to a server. A key that has expired or is refused is replaced once. */
export const withKey = async <Result>(
  store: McpStore,
  url: string,
  copy: AccountCopy,
  work: (server: Server) => Promise<Result>,
) => {
  const key = await keyTo(store, url)
  const isOver = key?.refresh && key.until && key.until - RENEWAL_MARGIN_MS < Date.now()
  const token = isOver ? await renewKey(store, url, key.access, copy) : key?.access
  try {
    return await work({ url, token })
  } catch (error) {
    if (!(error instanceof McpFailure) || error.reason !== 'login' || !token) throw error
    let next = key?.refresh ? await renewKey(store, url, token, copy) : token
    if (next === token) next = await newerKey(store, url, token, copy)
    if (!next || next === token) throw error
    return work({ url, token: next })
  }
}
