import type { Server } from '../../common/mcp/client'
import { McpFailure } from '../../common/mcp/failure'
import { renew } from '../../common/mcp/login'
import { t } from '../kernel/language'
import { withKept } from './kept'

/** A key counts as over this long before it is, in ms. */
const MARGIN = 30_000

/** A key as people paste it: often with the word that stands before it in a header. */
export const asKey = (text: string) => {
  const key = text.trim().replace(/^Bearer\s+/i, '')
  if (!/^[\x21-\x7e]+$/.test(key))
    throw new Error(t('isto não é um token: ele é uma só palavra, sem espaços nem acentos'))
  return key
}

/** A new key for one that is over; the same, where nothing renews it. Of several windows one asks for all. */
const renewed = (account: string, url: string, old: string) =>
  navigator.locks.request(`velmora-mcp ${url}`, async () => {
    const key = await withKept(account, ({ keys }) => keys[url])
    if (key?.access !== old || !key.refresh || !key.from) return key?.access
    const { provider, client } = key.from
    const token = await renew(fetch, provider, client, key.refresh, url).catch(() => null)
    if (!token) return old
    await withKept(account, ({ keys }) => {
      keys[url] = { ...token, from: key.from }
    })
    return token.access
  })

/** Does something with a server, with the account's key to it. One that ran out is renewed, once. */
export const withKey = async <Result>(account: string, url: string, work: (server: Server) => Promise<Result>) => {
  const key = await withKept(account, ({ keys }) => keys[url])
  const isOver = key?.refresh && key.until && key.until - MARGIN < Date.now()
  const token = isOver ? await renewed(account, url, key.access) : key?.access
  try {
    return await work({ url, token })
  } catch (error) {
    if (!(error instanceof McpFailure) || error.reason !== 'login' || !token) throw error
    const next = key?.refresh ? await renewed(account, url, token) : token
    if (next && next !== token) return work({ url, token: next })
    await withKept(account, ({ keys }) => {
      if (keys[url]?.access === token) keys[url].refused = true
    })
    throw error
  }
}
