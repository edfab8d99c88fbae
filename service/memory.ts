/** Who makes this program keep something in memory that isn't dealt with yet. */
export interface Holder {
  /** The network that it comes from. */
  network: string
  size: number
  drop(): void
}

const MOST = { network: 256 * 1024 * 1024, all: 768 * 1024 * 1024 }

/** Counts what is unfinished. Where it becomes too much, who holds most of it is dropped. */
export const watchMemory = (most = MOST) => {
  const holders = new Set<Holder>()
  const sums = new Map<string, number>()
  let all = 0

  const dropLargest = (among: Holder[]) => among.reduce((a, b) => (b.size > a.size ? b : a)).drop()

  return {
    /** Adds to what somebody holds, or takes from it. */
    hold(holder: Holder, size: number) {
      const { network } = holder
      const sum = (sums.get(network) ?? 0) + size
      holder.size += size
      all += size
      if (sum) sums.set(network, sum)
      else sums.delete(network)
      if (holder.size) holders.add(holder)
      else holders.delete(holder)
      if (size < 0) return
      if (sum > most.network) dropLargest([...holders].filter(one => one.network === network))
      else if (all > most.all) dropLargest([...holders])
    },
  }
}

export type Memory = ReturnType<typeof watchMemory>
