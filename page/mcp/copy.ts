import { isSafeAddress } from '../../common/mcp/address'
import { type OwnServer, readOwnServers, saveOwnServers } from '../../common/mcp/servers'
import { ask } from '../account/ask'
import { BACKEND_URL } from '../account/settings'
import { same } from '../threads/changes'
import { type Kept, withKept } from './kept'

/* The account's copy of its own cloud servers, so that one installation and one sign-in serve all devices. */

/** Removals that are remembered. Devices that were away for longer bring a server back. */
const REMOVALS = 100
/** The longest key that the account's copy takes. */
const LONGEST = 16_000

/** Of a server and its removal the later one holds. Where both sides have it, this device's stays as it is. */
const stands = (here: OwnServer | undefined, there: OwnServer): OwnServer => {
  if (!here) return there
  const [at, from] = [here, there].map(({ addedAt = 0, removedAt = 0 }) => Math.max(addedAt, removedAt))
  return !here.removedAt === !there.removedAt || at > from ? here : there
}

/** The servers of both sides, in the account's order. */
export const merged = (here: OwnServer[], there: OwnServer[]): OwnServer[] => {
  const mine = new Map(here.map(server => [server.nome, server]))
  const names = new Set(there.map(({ nome }) => nome))
  return [...there.map(server => stands(mine.get(server.nome), server)), ...here.filter(({ nome }) => !names.has(nome))]
}

const adopt = (kept: Kept, lista: OwnServer[]) => {
  const usable = lista.filter(({ nome, url }) => nome && isSafeAddress(url))
  for (const { url, token, removedAt } of usable) {
    const key = kept.keys[url]
    if (token && !removedAt && (!key || (key.refused && key.access !== token))) kept.keys[url] = { access: token }
  }
  kept.servers = merged(
    kept.servers,
    usable.map(({ token: _, ...server }) => server),
  )
}

const forSending = ({ servers, keys }: Kept): OwnServer[] => {
  const removals = servers.filter(({ removedAt }) => removedAt).sort((one, other) => other.removedAt! - one.removedAt!)
  const old = new Set(removals.slice(REMOVALS))
  return servers
    .filter(server => !old.has(server))
    .map(server => {
      const { access, refused } = keys[server.url] ?? {}
      return !access || refused || server.removedAt || access.length > LONGEST ? server : { ...server, token: access }
    })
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
    const { lista: there = [] } = await ask(readOwnServers, {})
    const lista = await withKept(account, kept => {
      adopt(kept, there)
      return forSending(kept)
    })
    if (lista && !same(lista, there)) await ask(saveOwnServers, { lista })
  }

  /** One after the other, so that the last one stands. */
  const push = () => {
    if (BACKEND_URL) meeting = meeting.then(meet).catch(() => {})
    return meeting
  }

  return { push, pull: atOnce => (atOnce || Date.now() - asked > 30_000 ? push() : meeting) }
}
