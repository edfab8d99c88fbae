import { isSafeAddress } from './address'
import type { OwnServer } from './servers'
import type { McpData } from './store'

/* Merges a device's tool servers, `here`, with the account's copy of them, `there`. */

/** How many removals are remembered. A device that was away for longer brings removed servers back. */
const MAX_REMOVALS = 100
/** The longest key that the account's copy can store. */
const MAX_KEY_CHARS = 16_000

const lastSet = ({ addedAt = 0, removedAt = 0 }: OwnServer) => Math.max(addedAt, removedAt)

/** The latest addition or removal wins. If it is the same on both sides, the server stays on or off as it is here. */
const latestOf = (here: OwnServer | undefined, there: OwnServer): OwnServer =>
  here && lastSet(here) >= lastSet(there) ? here : there

export const mergeServers = (here: OwnServer[], there: OwnServer[]): OwnServer[] => {
  const serversHere = new Map(here.map(server => [server.nome, server]))
  const namesThere = new Set(there.map(({ nome }) => nome))
  return [
    ...there.map(server => latestOf(serversHere.get(server.nome), server)),
    ...here.filter(({ nome }) => !namesThere.has(nome)),
  ]
}

/** Applies the changes of other devices, and returns the account's new copy. */
export const syncServers = (data: McpData, there: OwnServer[]): OwnServer[] => {
  const { keys } = data
  const usable = there.filter(({ nome, url }) => nome && isSafeAddress(url))
  const tokens = new Map(usable.flatMap(({ url, token, removedAt }) => (token && !removedAt ? [[url, token]] : [])))
  for (const [url, access] of tokens) {
    const key = keys[url]
    if (!key || ((key.isLent || key.refused) && key.access !== access)) keys[url] = { access, isLent: true }
  }
  data.servers = mergeServers(
    data.servers,
    usable.map(({ token: _, ...server }) => server),
  )
  const removals = data.servers.filter(({ removedAt }) => removedAt)
  const forgotten = new Set(removals.sort((one, other) => other.removedAt! - one.removedAt!).slice(MAX_REMOVALS))
  /** This device's own key while it is valid, else the one in the account's copy. */
  const tokenFor = (url: string) => {
    const { access = '', isLent, refused, until = Infinity } = keys[url] ?? {}
    const isGood = access && !isLent && !refused && until > Date.now() && access.length <= MAX_KEY_CHARS
    return isGood ? access : tokens.get(url)
  }
  return data.servers
    .filter(server => !forgotten.has(server))
    .map(server => ({ ...server, token: server.removedAt ? undefined : tokenFor(server.url) }))
}
