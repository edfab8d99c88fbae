import { isSafeAddress } from '../../../common/mcp/address'
import { type OwnServer, readOwnServers, saveOwnServers } from '../../../common/mcp/servers'
import { ask } from '../../account/ask'
import { BACKEND_URL } from '../../account/settings'
import { same } from '../../threads/changes'
import { type Kept, withKept } from './kept'

/* The account's copy of its own cloud servers, so that one installation and one sign-in serve all devices. */

/** Removals that are remembered. Devices that were away for longer bring a server back. */
const REMOVALS = 100
/** The longest key that the account's copy takes. */
const LONGEST = 16_000
/** How long the service may take to answer about tool servers, in ms: the device's own list waits for it. */
export const PATIENCE = 10_000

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

export interface Copy {
  /** Gives the account what is new on this device. */
  push(): void
  /** Takes over what the account has: now and then, or at once. */
  pull(atOnce?: boolean): Promise<void>
}

/** Keeps the account's copy and this device alike. It fails silently: the device's list serves alone, and tries again. */
export const newCopy = (account: string): Copy => {
  let asked = 0
  let meeting = Promise.resolve()

  const meet = async () => {
    asked = Date.now()
    // What other devices did is taken over first, or sending this one's list would undo it.
    const { lista: there = [] } = await ask(readOwnServers, {}, { timeout: PATIENCE })
    const lista = await withKept(account, kept => exchanged(kept, there))
    if (lista && !same(lista, there)) await ask(saveOwnServers, { lista }, { timeout: PATIENCE })
  }

  /** One after the other, so that the last one stands. */
  const push = () => {
    if (BACKEND_URL) {
      meeting = meeting.then(meet).catch(() => {
        asked = 0
      })
    }
    return meeting
  }

  return { push, pull: atOnce => (atOnce || Date.now() - asked > 30_000 ? push() : meeting) }
}
