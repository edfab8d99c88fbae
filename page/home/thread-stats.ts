import { dateOf, type ListedThread, listedThreads } from '../threads/cards'
import { derivedFromThreads } from './derived-from-threads'

const MAX_RECENT = 10

/** What the sidebar says about all threads. Archived ones don't count. */
export const statsOf = (threads: ListedThread[]) => {
  const recent: { thread: ListedThread; date: number }[] = []
  const inFolder = new Map<string, number>()
  let favorites = 0
  for (const thread of threads) {
    if (thread.archived) continue
    if (thread.fav) favorites++
    if (thread.folder) inFolder.set(thread.folder, (inFolder.get(thread.folder) ?? 0) + 1)
    const date = dateOf(thread) || 0
    let position = recent.length
    while (position > 0 && recent[position - 1].date < date) position--
    if (position === MAX_RECENT) continue
    recent.splice(position, 0, { thread, date })
    if (recent.length > MAX_RECENT) recent.pop()
  }
  // `recent` holds the threads with the newest messages, sorted by time.
  return { recent: recent.map(({ thread }) => thread), favorites, inFolder }
}

export const threadStats = derivedFromThreads(() => statsOf(listedThreads()))
