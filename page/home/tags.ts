import type { ListedThread } from '../threads/cards'

/** How often each tag is used by threads that aren't archived, the most frequent first. */
export const tagCounts = (threads: ListedThread[]): [tag: string, count: number][] => {
  const counts = new Map<string, number>()
  for (const thread of threads) {
    if (!thread.archived) for (const tag of thread.tags) counts.set(tag, (counts.get(tag) ?? 0) + 1)
  }
  return [...counts].sort((a, b) => b[1] - a[1])
}
