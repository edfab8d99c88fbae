import { isSafeAddress } from './address'
import type { Kept } from './kept'
import type { OwnServer } from './servers'

/* Merges a device's tool servers with the account's copy of them. */

/** How many removals are remembered. A device that was away for longer brings removed servers back. */
const REMOVALS = 100
/** The longest key that the account's copy can store. */
const LONGEST = 16_000

const lastSet = ({ addedAt = 0, removedAt = 0 }: OwnServer) => Math.max(addedAt, removedAt)

/** The latest addition or removal wins. Whether a server is switched on stays as it is on this device. */
const stands = (here: OwnServer | undefined, there: OwnServer): OwnServer =>
  here && lastSet(here) >= lastSet(there) ? here : there

export const merged = (here: OwnServer[], there: OwnServer[]): OwnServer[] => {
  const mine = new Map(here.map(server => [server.nome, server]))
  const names = new Set(there.map(({ nome }) => nome))
  return [...there.map(server => stands(mine.get(server.nome), server)), ...here.filter(({ nome }) => !names.has(nome))]
}

/** Applies the changes of other devices, and returns the account's new copy. */
export const exchanged = (kept: Kept, there: OwnServer[]): OwnServer[] => {
  const { keys } = kept
  const usable = there.filter(({ nome, url }) => nome && isSafeAddress(url))
  const tokens = new Map(usable.flatMap(({ url, token, removedAt }) => (token && !removedAt ? [[url, token]] : [])))
  for (const [url, access] of tokens) {
    const key = keys[url]
    if (!key || ((key.isLent || key.refused) && key.access !== access)) keys[url] = { access, isLent: true }
  }
  kept.servers = merged(
    kept.servers,
    usable.map(({ token: _, ...server }) => server),
  )
  const removals = kept.servers.filter(({ removedAt }) => removedAt)
  const old = new Set(removals.sort((one, other) => other.removedAt! - one.removedAt!).slice(REMOVALS))
  /** This device's own key while it is valid, else the one in the account's copy. */
  const tokenFor = (url: string) => {
    const { access = '', isLent, refused, until = Infinity } = keys[url] ?? {}
    const isGood = access && !isLent && !refused && until > Date.now() && access.length <= LONGEST
    return isGood ? access : tokens.get(url)
  }
  return kept.servers
    .filter(server => !old.has(server))
    .map(server => ({ ...server, token: server.removedAt ? undefined : tokenFor(server.url) }))
}
