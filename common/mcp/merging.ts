import { isSafeAddress } from './address'
import type { Kept } from './kept'
import type { OwnServer } from './servers'

/* What a device and the account's copy say of the same servers comes together here. */

/** Removals that are remembered. Devices that were away for longer bring a server back. */
const REMOVALS = 100
/** The longest key that the account's copy takes. */
const LONGEST = 16_000

const lastSet = ({ addedAt = 0, removedAt = 0 }: OwnServer) => Math.max(addedAt, removedAt)

/** What was added or removed last holds. Whether the server is on stays as it is on this device. */
const stands = (here: OwnServer | undefined, there: OwnServer): OwnServer =>
  here && lastSet(here) >= lastSet(there) ? here : there

/** The servers of both sides, in the account's order. */
export const merged = (here: OwnServer[], there: OwnServer[]): OwnServer[] => {
  const mine = new Map(here.map(server => [server.nome, server]))
  const names = new Set(there.map(({ nome }) => nome))
  return [...there.map(server => stands(mine.get(server.nome), server)), ...here.filter(({ nome }) => !names.has(nome))]
}

/** Takes over what other devices did since, and gives what the account's copy says from now on. */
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
  /** This device's own key, as long as it is good; else another's, which may be. */
  const tokenFor = (url: string) => {
    const { access = '', isLent, refused, until = Infinity } = keys[url] ?? {}
    const isGood = access && !isLent && !refused && until > Date.now() && access.length <= LONGEST
    return isGood ? access : tokens.get(url)
  }
  return kept.servers
    .filter(server => !old.has(server))
    .map(server => ({ ...server, token: server.removedAt ? undefined : tokenFor(server.url) }))
}
