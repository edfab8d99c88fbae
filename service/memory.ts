import { AsyncLocalStorage } from 'node:async_hooks'
import { networksOf } from './caller'

interface RequestMemory {
  size: number
  /** Ends the request or connection. */
  drop(): void
}

/** Who something is done for: the account of a member or a room's guest, or the network of anybody else, who is a stranger. */
export interface Requester {
  kind: 'accounts' | 'strangers'
  name: string
}

interface Owner {
  kind: Requester['kind']
  size: number
  /** How many callers a wide network counts as. */
  count: number
  parts: Set<RequestMemory>
}

const MB = 1024 * 1024
/** Bytes for one account, for all accounts, and for all strangers, who have their own so that they can't crowd out accounts. */
const MAX_BYTES = { account: 256 * MB, accounts: 768 * MB, strangers: 256 * MB }

/** About how many bytes a connection takes by itself. */
const CONNECTION_BYTES = 16 * 1024

/** The share of a limit that is freed when it is reached, so that the slow search for who holds most is rare. */
const FREED_FRACTION = 0.1

const sizePerCaller = ({ size, count }: Owner) => size / count

/** Ends an owner's largest requests and connections, until the owner holds at most `maxSize` bytes. */
const dropLargest = (owner: Owner, maxSize: number) => {
  for (const part of [...owner.parts].sort((a, b) => b.size - a.size)) {
    if (owner.size <= maxSize) return
    part.drop()
  }
}

/** Counts the memory of unfinished requests. At a limit, whoever holds most of it loses their largest ones. */
export const watchMemory = (limits = MAX_BYTES) => {
  const owners = new Map<string, Owner>()
  const sums = { accounts: 0, strangers: 0 }

  const makeRoom = (kind: Requester['kind']) => {
    while (sums[kind] > limits[kind]) {
      const sameKind = [...owners.values()].filter(owner => owner.kind === kind)
      const greediest = sameKind.reduce((a, b) => (sizePerCaller(b) > sizePerCaller(a) ? b : a))
      const excess = sums[kind] - limits[kind] * (1 - FREED_FRACTION)
      // At most half is cut, since others may hold nearly as much.
      dropLargest(greediest, Math.max(greediest.size - excess, greediest.size / 2))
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
    const part: RequestMemory = {
      size: 0,
      drop() {
        end()
        drop()
      },
    }
    const requester = (): Requester =>
      account ? { kind: 'accounts', name: account } : { kind: 'strangers', name: networks[0]!.name }

    /** Adds bytes, or takes them off if `size` is negative. */
    const hold = (size: number) => {
      if (!isOpen) return
      const { kind } = requester()
      part.size += size
      sums[kind] += size
      for (const { name, size: count } of account ? [{ name: account, size: 1 }] : networks) {
        const owner = owners.get(name) ?? { kind, size: 0, count, parts: new Set() }
        owners.set(name, owner)
        owner.size += size
        if (part.size) owner.parts.add(part)
        else owner.parts.delete(part)
        if (!owner.parts.size) owners.delete(name)
        if (account && owner.size > limits.account) dropLargest(owner, limits.account)
      }
      if (size > 0) makeRoom(kind)
    }
    const end = () => {
      hold(-part.size)
      isOpen = false
    }
    hold(CONNECTION_BYTES)

    return {
      hold,
      isOpen: () => isOpen,
      /** Takes off everything that arrived so far. */
      reset: () => hold(CONNECTION_BYTES - part.size),
      /** Counts all of it for the account of a member or a room's guest instead of its network; null undoes that. */
      assignTo(uid: string | null) {
        const { size } = part
        hold(-size)
        account = uid
        hold(size)
      },
      requester,
      end,
    }
  }

  return { open }
}

export type Memory = ReturnType<typeof watchMemory>
export type MemoryShare = ReturnType<Memory['open']>

/** The share of the request that is being answered. Whatever the answer keeps in memory meanwhile counts towards it. */
export const memoryShare = new AsyncLocalStorage<MemoryShare>()

/** For work that the service does by itself or for everybody. */
const service: Requester = { kind: 'accounts', name: '' }

export const requesterOf = (share = memoryShare.getStore()): Requester => share?.requester() ?? service
