import { AsyncLocalStorage } from 'node:async_hooks'
import { networksOf } from './caller'

interface Part {
  size: number
  /** Ends what it is held for. */
  drop(): void
}

/** An account that was let in, or a network of people who have shown none yet. */
export interface Asker {
  kind: 'accounts' | 'strangers'
  name: string
}

interface Owner {
  kind: Asker['kind']
  size: number
  /** As how many a wide network counts. */
  count: number
  parts: Set<Part>
}

const MB = 1024 * 1024
/** For one account, for all accounts, and for all strangers, who so never take the place of those who were let in. */
const MOST = { account: 256 * MB, accounts: 768 * MB, strangers: 256 * MB }

/** About what a connection takes by itself. */
const CONNECTION = 16 * 1024

/** So much is free again once room was made: finding out who holds most takes a while. */
const FREE = 0.1

const shareOf = ({ size, count }: Owner) => size / count

/** Takes the largest parts from somebody, until so much is left. */
const cut = (owner: Owner, left: number) => {
  for (const part of [...owner.parts].sort((a, b) => b.size - a.size)) {
    if (owner.size <= left) return
    part.drop()
  }
}

/** Counts what is unfinished. Where it becomes too much, who holds most of it loses the largest parts. */
export const watchMemory = (most = MOST) => {
  const owners = new Map<string, Owner>()
  const sums = { accounts: 0, strangers: 0 }

  const makeRoom = (kind: Asker['kind']) => {
    while (sums[kind] > most[kind]) {
      const all = [...owners.values()].filter(owner => owner.kind === kind)
      const greediest = all.reduce((a, b) => (shareOf(b) > shareOf(a) ? b : a))
      const tooMuch = sums[kind] - most[kind] * (1 - FREE)
      // Others may hold as much, or nearly.
      cut(greediest, Math.max(greediest.size - tooMuch, greediest.size / 2))
    }
  }

  /**
   * What this program keeps in memory for one request or connection and hasn't dealt with yet, in bytes that really came.
   * `address` is where it comes from.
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

    /** Adds to it, or takes from it. */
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
      /** Gives back all that came so far. */
      letGo: () => hold(CONNECTION - part.size),
      /** From now on it counts for an account that was let in; null: for its network again. */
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

/** The share of the request that is being answered: whatever the answer gathers on its way counts for it. */
export const answering = new AsyncLocalStorage<Share>()

/** For what the service does by itself, or for everybody at once. */
const service: Asker = { kind: 'accounts', name: '' }

export const askerOf = (share = answering.getStore()): Asker => share?.whose() ?? service
