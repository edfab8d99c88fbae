import { AsyncLocalStorage } from 'node:async_hooks'

/** What this program keeps in memory for one request or connection and hasn't dealt with yet, in bytes that really came. */
export interface Share {
  /** Adds to it, or takes from it. */
  hold(size: number): void
  /** Gives back all that came so far. */
  letGo(): void
  /** From now on it counts for an account that was let in; null: for its network again. */
  belongTo(account: string | null): void
  whose(): Asker
  end(): void
}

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
  parts: Set<Part>
}

const MB = 1024 * 1024
/** For one account, for all accounts, and for all strangers, who so never take the place of those who were let in. */
const MOST = { account: 256 * MB, accounts: 768 * MB, strangers: 256 * MB }

/** About what a connection takes by itself. */
const CONNECTION = 16 * 1024

const largest = <T extends { size: number }>(among: T[]) => among.reduce((a, b) => (b.size > a.size ? b : a))

/** Counts what is unfinished. Where it becomes too much, who holds most of it loses the largest part. */
export const watchMemory = (most = MOST) => {
  const owners = new Map<string, Owner>()
  const sums = { accounts: 0, strangers: 0 }

  const makeRoom = (owner: Owner) => {
    const { kind } = owner
    if (sums[kind] > most[kind]) owner = largest([...owners.values()].filter(one => one.kind === kind))
    else if (kind === 'strangers' || owner.size <= most.account) return
    largest([...owner.parts]).drop()
  }

  const open = (network: string, drop: () => void): Share => {
    let name = network
    let isOpen = true
    const part: Part = {
      size: 0,
      drop() {
        end()
        drop()
      },
    }

    const kindOf = (name: string) => (name === network ? 'strangers' : 'accounts')

    const hold = (size: number) => {
      if (!isOpen) return
      const kind = kindOf(name)
      const owner = owners.get(name) ?? { kind, size: 0, parts: new Set() }
      owners.set(name, owner)
      part.size += size
      owner.size += size
      sums[kind] += size
      if (part.size) owner.parts.add(part)
      else owner.parts.delete(part)
      if (!owner.parts.size) owners.delete(name)
      if (size > 0) makeRoom(owner)
    }
    const end = () => {
      hold(-part.size)
      isOpen = false
    }
    hold(CONNECTION)

    return {
      hold,
      letGo: () => hold(CONNECTION - part.size),
      belongTo(account) {
        const { size } = part
        hold(-size)
        name = account ?? network
        hold(size)
      },
      whose: () => ({ kind: kindOf(name), name }),
      end,
    }
  }

  return { open }
}

export type Memory = ReturnType<typeof watchMemory>

/** The share of the request that is being answered: whatever the answer gathers on its way counts for it. */
export const answering = new AsyncLocalStorage<Share>()
