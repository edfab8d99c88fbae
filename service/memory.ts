import { AsyncLocalStorage } from 'node:async_hooks'
import { networksOf } from './caller'

interface Part {
  size: number
  /** Ends the request or connection. */
  drop(): void
}

/** Who something is done for: an account with an accepted invitation, or the network of a caller without one. */
export interface Asker {
  kind: 'accounts' | 'strangers'
  name: string
}

interface Owner {
  kind: Asker['kind']
  size: number
  /** How many callers a wide network counts as. */
  count: number
  parts: Set<Part>
}

const MB = 1024 * 1024
/** Bytes for one account, for all accounts, and for all strangers, who have their own so that they can't crowd out accounts. */
const MOST = { account: 256 * MB, accounts: 768 * MB, strangers: 256 * MB }

/** About how many bytes a connection takes by itself. */
const CONNECTION = 16 * 1024

/** The share of a limit that is freed when it is reached, so that the slow search for who holds most is rare. */
const FREE = 0.1

const shareOf = ({ size, count }: Owner) => size / count

/** Ends an owner's largest requests and connections, until they hold no more than `left` bytes. */
const cut = (owner: Owner, left: number) => {
  for (const part of [...owner.parts].sort((a, b) => b.size - a.size)) {
    if (owner.size <= left) return
    part.drop()
  }
}

/** Counts the memory of unfinished requests. At a limit, whoever holds most of it loses their largest ones. */
export const watchMemory = (most = MOST) => {
  const owners = new Map<string, Owner>()
  const sums = { accounts: 0, strangers: 0 }

  const makeRoom = (kind: Asker['kind']) => {
    while (sums[kind] > most[kind]) {
      const all = [...owners.values()].filter(owner => owner.kind === kind)
      const greediest = all.reduce((a, b) => (shareOf(b) > shareOf(a) ? b : a))
      const tooMuch = sums[kind] - most[kind] * (1 - FREE)
      // At most half is cut, since others may hold nearly as much.
      cut(greediest, Math.max(greediest.size - tooMuch, greediest.size / 2))
    }
  }

  /**
   * Begins to count what a request or connection from `address` keeps in memory, in bytes that really arrived. `drop` is called
   * when that is too much, and has to end the request or connection.
   */
  const open = (address: string, drop: () => void) => {
    const networks = networksOf(address)
    let account: string | null = null
    let isOpen = true
    const part: Part = {
      size: 0,
      drop() {
        end()
        drop()
      },
    }
    const whose = (): Asker =>
      account ? { kind: 'accounts', name: account } : { kind: 'strangers', name: networks[0]!.name }

    /** Adds bytes, or takes them off if `size` is negative. */
    const hold = (size: number) => {
      if (!isOpen) return
      const { kind } = whose()
      part.size += size
      sums[kind] += size
      for (const { name, size: count } of account ? [{ name: account, size: 1 }] : networks) {
        const owner = owners.get(name) ?? { kind, size: 0, count, parts: new Set() }
        owners.set(name, owner)
        owner.size += size
        if (part.size) owner.parts.add(part)
        else owner.parts.delete(part)
        if (!owner.parts.size) owners.delete(name)
        if (account && owner.size > most.account) cut(owner, most.account)
      }
      if (size > 0) makeRoom(kind)
    }
    const end = () => {
      hold(-part.size)
      isOpen = false
    }
    hold(CONNECTION)

    return {
      hold,
      isOpen: () => isOpen,
      /** Takes off everything that arrived so far. */
      letGo: () => hold(CONNECTION - part.size),
      /** Counts all of it for an account with an accepted invitation instead of its network; null undoes that. */
      belongTo(uid: string | null) {
        const { size } = part
        hold(-size)
        account = uid
        hold(size)
      },
      whose,
      end,
    }
  }

  return { open }
}

export type Memory = ReturnType<typeof watchMemory>
export type Share = ReturnType<Memory['open']>

/** The share of the request that is being answered. Whatever the answer keeps in memory meanwhile counts towards it. */
export const answering = new AsyncLocalStorage<Share>()

/** For work that the service does by itself or for everybody. */
const service: Asker = { kind: 'accounts', name: '' }

export const askerOf = (share = answering.getStore()): Asker => share?.whose() ?? service
