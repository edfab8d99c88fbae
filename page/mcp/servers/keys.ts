import type { Server } from '../../../common/mcp/client'
import { McpFailure } from '../../../common/mcp/failure'
import { renew } from '../../../common/mcp/login'
import { t } from '../../kernel/language'
import type { Copy } from './copy'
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

const keyTo = (account: string, url: string) => withKept(account, ({ keys }) => keys[url])

/** Renews a key where the provider lets it. Of several windows one asks for all. */
const renewed = (account: string, url: string, old: string, copy: Copy) => {
  const renewOnce = async () => {
    const key = await keyTo(account, url)
    if (key?.access !== old || !key.refresh || !key.from) return key?.access
    const { provider, client } = key.from
    const token = await renew(fetch, provider, client, key.refresh, url).catch(() => null)
    if (!token) return old
    await withKept(account, ({ keys }) => {
      keys[url] = { ...token, from: key.from }
    })
    copy.push()
    return token.access
  }
  // A page that came without https has no locks.
  return navigator.locks ? navigator.locks.request(`velmora-mcp ${url}`, renewOnce) : renewOnce()
}

/** The key that another device got since this one was refused. */
const newerKey = async (account: string, url: string, refused: string, copy: Copy) => {
  await withKept(account, ({ keys }) => {
    if (keys[url]?.access === refused) keys[url].refused = true
  })
  await copy.pull(true)
  return (await keyTo(account, url))?.access
}

/** Does something with a server, with the account's key to it. One that is over is replaced, once. */
export const withKey = async <Result>(
  account: string,
  url: string,
  copy: Copy,
  work: (server: Server) => Promise<Result>,
) => {
  const key = await keyTo(account, url)
  const isOver = key?.refresh && key.until && key.until - MARGIN < Date.now()
  const token = isOver ? await renewed(account, url, key.access, copy) : key?.access
  try {
    return await work({ url, token })
  } catch (error) {
    if (!(error instanceof McpFailure) || error.reason !== 'login' || !token) throw error
    let next = key?.refresh ? await renewed(account, url, token, copy) : token
    if (next === token) next = await newerKey(account, url, token, copy)
    if (!next || next === token) throw error
    return work({ url, token: next })
  }
}
